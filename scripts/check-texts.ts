/** Finds the keys that are used and have no text, the ones written twice, and rows whose languages disagree on values. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import ts from 'typescript'
import type { TextEntry, TextTable } from '../src/base/text.ts'
import { assemblePage } from './page.ts'

const ROOT = fileURLToPath(new URL('..', import.meta.url))
const AREAS = join(ROOT, 'src/base/texts')

export async function checkTexts(): Promise<string[]> {
  const problems: string[] = []
  const texts: TextTable = {}
  const late = new Set<string>()
  for (const file of readdirSync(AREAS, { recursive: true, encoding: 'utf8' }).filter((name) => /^(?!index).*(?<!\.test)\.ts$/.test(name))) {
    for (const table of Object.values((await import(join(AREAS, file))) as Record<string, TextTable>)) {
      for (const [key, row] of Object.entries(table)) {
        if (isLate(file)) late.add(key)
        if (Object.hasOwn(texts, key)) problems.push(`${key} is written twice, the second time in src/base/texts/${file}`)
        texts[key] = row
        const values = new Set(Object.values(row).map(valuesOf))
        if (values.size > 1) problems.push(`${key} takes other values in one language than in another: ${[...values].join(' | ')}`)
      }
    }
  }
  const { texts: joined } = await import(join(AREAS, 'index.ts')) as { texts: TextTable }
  for (const key of Object.keys(texts)) {
    if (!late.has(key) && !Object.hasOwn(joined, key)) problems.push(`${key} is in no list: join its table in src/base/texts/index.ts`)
  }

  const sources = readdirSync(join(ROOT, 'src'), { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.ts') && !file.endsWith('.test.ts') && !file.startsWith('base/texts'))
  for (const file of sources) problems.push(...missingKeys(`src/${file}`, readFileSync(join(ROOT, 'src', file), 'utf8'), texts))
  return [...problems, ...assemblePage().problems]
}

/** A table under late/ comes with the one screen that needs it. */
const isLate = (file: string): boolean => /^late[/\\]/.test(file)

/** `{n}` only counts in some forms of a plural, so it may be missing. */
function valuesOf(entry: TextEntry): string {
  const forms = typeof entry === 'string' ? [entry] : Object.values(entry)
  const names = forms.flatMap((form) => form.match(/\{\w+\}/g) ?? []).filter((name) => name !== '{n}')
  return [...new Set(names)].sort().join(' ')
}

/**
 * A key may travel as a value before `t` sees it, so every text in the code that looks like one is looked up: `family.name`
 * of a family that has texts.
 */
export function missingKeys(file: string, source: string, texts: TextTable): string[] {
  const families = new Set(Object.keys(texts).map((key) => key.slice(0, key.indexOf('.') + 1)))
  const found: string[] = []
  const say = (node: ts.Node, key: string): void => {
    const line = source.slice(0, node.getStart(tree)).split('\n').length
    found.push(`${file}:${line}: ${key} has no text: add its row to src/base/texts/`)
  }
  const visit = (node: ts.Node): void => {
    const asked = ts.isCallExpression(node.parent ?? node) && /^tr?$/.test((node.parent as ts.CallExpression).expression.getText(tree))
    if (ts.isStringLiteralLike(node) && !ts.isImportDeclaration(node.parent) && !Object.hasOwn(texts, node.text)) {
      const looksLikeKey = /^[a-z]\w*\.[\w.]*\w$/.test(node.text) && families.has(node.text.slice(0, node.text.indexOf('.') + 1))
      if (asked || looksLikeKey) say(node, node.text)
    }
    if (ts.isTemplateExpression(node) && asked && !Object.keys(texts).some((key) => key.startsWith(node.head.text))) {
      say(node, `${node.head.text}…`)
    }
    ts.forEachChild(node, visit)
  }
  const tree = ts.createSourceFile(file, source, ts.ScriptTarget.Latest, true)
  ts.forEachChild(tree, visit)
  return found
}
