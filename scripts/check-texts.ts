/** Finds the keys that are used and have no text, the ones written twice, and languages that disagree on values. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import ts from 'typescript'
import { languages } from '../src/base/languages/index.ts'
import type { TextEntry, TextTable, Words } from '../src/base/text.ts'
import { allTexts, disguiseTexts } from './languages.ts'
import { assemblePage } from './page.ts'

const ROOT = fileURLToPath(new URL('..', import.meta.url))
const AREAS = join(ROOT, 'src/base/texts')

export async function checkTexts(): Promise<string[]> {
  const problems: string[] = []
  const texts: TextTable = { ...allTexts }
  const written = new Set<string>()
  for (const file of readdirSync(AREAS).filter((name) => /^(?!index).*(?<!\.test)\.ts$/.test(name))) {
    for (const table of Object.values((await import(join(AREAS, file))) as Record<string, TextTable>)) {
      for (const [key, row] of Object.entries(table)) {
        if (written.has(key)) problems.push(`${key} is written twice, the second time in src/base/texts/${file}`)
        else if (!Object.hasOwn(texts, key)) problems.push(`${key} is in no list: join its table in src/base/texts/index.ts`)
        written.add(key)
        texts[key] = row
      }
    }
  }
  for (const [key, row] of Object.entries(texts)) {
    const differs = otherValues(row.ru, row.en)
    if (differs) problems.push(`${key} takes other values in Russian than in English: ${differs}`)
  }
  for (const [code, words] of Object.entries(languages)) problems.push(...wrongWords(code, words, texts))

  const sources = readdirSync(join(ROOT, 'src'), { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.ts') && !file.endsWith('.test.ts') && !/^base\/(texts|languages)/.test(file))
  for (const file of sources) {
    const source = readFileSync(join(ROOT, 'src', file), 'utf8')
    problems.push(...missingKeys(`src/${file}`, source, { ...texts, ...disguiseTexts }))
    for (const [code, words] of Object.entries(languages)) problems.push(...sameButtons(code, words, source))
  }
  return [...problems, ...assemblePage().problems]
}

/** What would show as a bare key, a hole in a sentence, or not at all. */
export function wrongWords(code: string, words: Words, texts: TextTable): string[] {
  return Object.entries(words).flatMap(([key, entry]) => {
    const say = (problem: string): string[] => [`src/base/languages/${code}.ts: ${key} ${problem}`]
    if (!Object.hasOwn(texts, key)) return say('does not exist')
    const { en } = texts[key]!
    const differs = otherValues(entry, en)
    if (differs) return say(`takes other values than in English: ${differs}`)
    const forms = typeof entry === 'string' ? [entry] : Object.values(entry)
    if (!forms.length || forms.some((form) => !form.trim())) return say('is empty')
    const marks = (text: TextEntry): string => (JSON.stringify(text).match(/<\/?\w+/g) ?? []).sort().join(' ')
    return typeof entry === 'string' && marks(entry) !== marks(en) ? say(`needs the marks ${marks(en) || 'of none'}`) : []
  })
}

/** "Cancel" beside "Cancel": many languages revoke or ignore with the word that they cancel with. */
export function sameButtons(code: string, words: Words, source: string): string[] {
  return [...source.matchAll(/\bok: t\('([\w.]+)'\)/g)]
    .filter(([, key]) => words[key!] !== undefined && words[key!] === words['common.cancel'])
    .map(([, key]) => `src/base/languages/${code}.ts: ${key} says the same as common.cancel, which stands beside it`)
}

/** "{who} | {name}", or nothing where both take the same. `{n}` only counts in some forms of a plural, so there it may be missing. */
function otherValues(one: TextEntry, other: TextEntry): string {
  const counted = typeof one !== 'string' || typeof other !== 'string'
  const [first, second] = [one, other].map((entry) => {
    const forms = typeof entry === 'string' ? [entry] : Object.values(entry)
    const names = forms.flatMap((form) => form.match(/\{\w+\}/g) ?? []).filter((name) => !counted || name !== '{n}')
    return [...new Set(names)].sort().join(' ')
  })
  return first === second ? '' : `${first || 'none'} | ${second || 'none'}`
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
