/**
 * What became of a message has one owner. That nobody else writes its marks, the compiler sees to: here stands what to do instead. Screens
 * do not even read them, or each would put them together in its own way.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import ts from 'typescript'

const ROOT = fileURLToPath(new URL('..', import.meta.url))
const MARKS = new Set(['pending', 'failed', 'st', 'gFail', 'gNone', 'prog'])

/** What to do about marks that the compiler found written, from what it said. */
export const adviceOnMarks = (said: string): string | undefined => (/error TS(2540|2704)\b/.test(said)
  ? 'Where that is a message: what became of it is written by src/store/fate.ts alone, and what silence proves by silence.ts beside it. Say what '
    + 'you heard by one of their words, such as markWaiting(m) or markStopped(m).'
  : undefined)

/** Where a screen reads a mark. */
export function readMarks(file: string, source: string): string[] {
  const found: string[] = []
  const tree = ts.createSourceFile(file, source, ts.ScriptTarget.Latest, true)
  const visit = (node: ts.Node): void => {
    const name = ts.isPropertyAccessExpression(node) ? node.name : ts.isBindingElement(node) ? node.propertyName ?? node.name : undefined
    if (name && ts.isIdentifier(name) && MARKS.has(name.text) && (!ts.isBindingElement(node) || ts.isObjectBindingPattern(node.parent))) {
      found.push(`${file}:${tree.getLineAndCharacterOfPosition(name.getStart()).line + 1}: a screen reads "${name.text}". Of a message it asks `
        + `fateOf(m), which says in one word what became of it; anything else gets another name here.`)
    }
    ts.forEachChild(node, visit)
  }
  visit(tree)
  return found
}

export const checkFate = (): string[] =>
  readdirSync(join(ROOT, 'src/ui'), { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.ts') && !name.endsWith('.test.ts'))
    .flatMap((name) => readMarks(join('src/ui', name), readFileSync(join(ROOT, 'src/ui', name), 'utf8')))
