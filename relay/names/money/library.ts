/**
 * The library that proves and checks payments, edited so that it runs on one thread and under the page's own policy: as it
 * comes, it makes code from text and shares memory with threads of its own. Relays run the edited form too, since a bad proof
 * can hang the other for good.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

export const LIBRARY = join(createRequire(import.meta.url).resolve('o1js'), '../../web/index.js')

/** The circuit has 1,481 rows; the setup needs a point for each, up to the next power of two. */
const POINTS = 2048

export function editLibrary(source: string): string {
  // Its larger half is a program in a string, run once the other half has started.
  const start = source.indexOf('n1=`') + 3
  const end = endOfText(source, start)
  const inner = edit(
    // eslint-disable-next-line no-new-func -- a string of the library, read while the page is built
    new Function(`return ${source.slice(start, end)}`)() as string,
    [['class$1=caml_js_eval_string(_gkA_)', 'class$1=function(v){this.value=v;return this}']],
  )
  const outer = edit(`${source.slice(0, start)}PROGRAM${source.slice(end)}`, [
    ['new Function(n1)(),qi=new Promise(', 'n1();qi=Promise.resolve();return;new Promise('],
    ['if(qi===void 0)throw Error("need to initialize worker first");if(Ho)return;', 'return;'],
    ['srs_create_parallel`](l)', `srs_create_parallel\`](${POINTS})`],
    ['//# sourceMappingURL=index.js.map', ''],
  ])
  return outer.replace('PROGRAM', () => `function(){${inner}\n}`)
}

let file: string | undefined
/** Where the edited library lies, once for each process. */
export function libraryFile(): string {
  if (file) return file
  const path = join(mkdtempSync(join(tmpdir(), 'zelna-proofs-')), 'library.mjs')
  writeFileSync(path, editLibrary(readFileSync(LIBRARY, 'utf8')))
  return (file = pathToFileURL(path).href)
}

function endOfText(source: string, start: number): number {
  for (let i = start + 1; i < source.length; i++) {
    if (source[i] === '\\') i++
    else if (source[i] === '`') return i + 1
  }
  throw changed('its program')
}

function edit(source: string, edits: readonly (readonly [from: string, to: string])[]): string {
  for (const [from, to] of edits) {
    if (source.split(from).length !== 2) throw changed(from)
    source = source.replace(from, () => to)
  }
  return source
}

const changed = (what: string): Error => new Error(`the library that proves payments has changed: ${what} is not there exactly once`)
