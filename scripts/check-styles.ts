/** Finds rules that make a browser restyle the whole page at every change. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const ROOT = fileURLToPath(new URL('..', import.meta.url))

export function checkStyles(): string[] {
  const sheets = ['page', 'src'].flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.css')).map((name) => join(folder, name)))
  return sheets.flatMap((sheet) => slowRules(readFileSync(join(ROOT, sheet), 'utf8')).map((rule) =>
    `${sheet}: "${rule}" asks every element of the page behind its :has(). Name what is meant: > :is(.icon, .words)`))
}

/** Selectors that end, somewhere behind a `:has(…)`, in what fits every element. */
export function slowRules(css: string): string[] {
  const selectors = css.replace(/\/\*[^]*?\*\//g, '').match(/[^{};]+(?=\{)/g) ?? []
  return selectors.map((selector) => selector.trim().replace(/\s+/g, ' ')).filter((selector) => {
    let flat = selector
    // From the inside out, so that a comma or a blank in brackets parts nothing.
    for (let last = ''; flat !== last;) {
      last = flat
      flat = flat.replace(/:([\w-]+)\([^()]*\)/g, (_all, name: string) => (name === 'has' ? ':HAS' : name === 'not' ? ':NOT' : `:${name}`))
    }
    return flat.split(',').some((one) => /:HAS.*[ >+~](\*|:NOT)+$/.test(one.trim()))
  })
}
