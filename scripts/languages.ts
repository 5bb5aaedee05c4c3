/**
 * What the sources hold in 23 places becomes one file a language, whole: the page loads the one that it speaks. The disguises
 * bring their few words in all of them, since no file of theirs may lead to Zelna's.
 */
import type { Plugin, Rolldown } from 'vite'
import { languages } from '../src/base/languages/index.ts'
import { LANGS, type TextRow, type TextTable, type Words } from '../src/base/text.ts'
import { texts } from '../src/base/texts/index.ts'
import { bp } from '../src/decoys/texts/bp.ts'
import { cycle } from '../src/decoys/texts/cycle.ts'
import { frame } from '../src/decoys/texts/frame.ts'
import { gate } from '../src/decoys/texts/gate.ts'
import { names } from '../src/decoys/texts/names.ts'
import { assemblePage, firstScript } from './page.ts'

const disguises: Record<string, TextTable> = { bp, cycle, frame, gate, names }

export const disguiseTexts = Object.assign({}, ...Object.values(disguises)) as TextTable
const shared = new Set(Object.values(texts))

/** Every key that a language needs. What a disguise says in the words of another key has none of its own. */
export const allTexts: TextTable = { ...texts, ...Object.fromEntries(Object.entries(disguiseTexts).filter(([, row]) => !shared.has(row))) }

export function inLanguage(code: string, key: string): TextRow['en'] {
  const row = allTexts[key]!
  return languages[code]?.[key] ?? row[code] ?? row.en
}

/** The file of a language. */
export const wholeLanguage = (code: string): Words => Object.fromEntries(Object.keys(texts).map((key) => [key, inLanguage(code, key)]))

const keys = new Map(Object.entries(allTexts).map(([key, row]) => [row, key]))
const inAll = (table: TextTable): TextTable => Object.fromEntries(Object.entries(table).map(([name, row]) =>
  [name, Object.fromEntries(LANGS.map(([code]) => [code, inLanguage(code, keys.get(row)!)])) as TextRow]))

/** Takes the texts out of the code. */
export function textsApart(): Plugin {
  return {
    name: 'zelna-texts-apart',
    enforce: 'pre',
    load(id) {
      if (/\/src\/base\/texts\/index\.ts$/.test(id)) return 'export const texts = {}'
      const [, name] = /\/src\/decoys\/texts\/(\w+)\.ts$/.exec(id) ?? []
      return name && `export const ${name} = ${JSON.stringify(inAll(disguises[name]!))}`
    },
  }
}

/** And puts them beside it, in two files a language: what the first screens say, and what comes with the rooms that come late. */
export function languageFiles(): Plugin {
  return {
    name: 'zelna-language-files',
    generateBundle(_options, files) {
      const start = Object.values(files).find((file) => file.type === 'chunk' && file.isEntry && file.name === 'zelna') as Rolldown.OutputChunk
      const code = [start, ...start.imports.map((name) => files[name] as Rolldown.OutputChunk)].map((chunk) => chunk.code).join('\n')
      const first = saidBy(code + assemblePage().html + firstScript())
      for (const [language] of LANGS) {
        const words = Object.entries(wholeLanguage(language))
        const emit = (name: string, part: typeof words): unknown => this.emitFile({ type: 'asset', name, source: JSON.stringify(Object.fromEntries(part)) })
        // Fetched by the worker of the release before, which keeps all that begins with "words-uk-": other names it leaves behind.
        emit(`words-${language}-first.json`, words.filter(([key]) => first.has(key)))
        emit(`words-${language}-more.json`, words.filter(([key]) => !first.has(key)))
      }
    },
  }
}

/** The keys that this code may ask for. Some are put together: then all that begin so. */
export function saidBy(code: string): Set<string> {
  const written = new Set([...code.matchAll(/["'`]([a-z]\w*\.[\w.]*)(?=["'`]|\$\{)/g)].map(([, text]) => text!))
  const begun = [...written].filter((text) => !Object.hasOwn(texts, text))
  return new Set(Object.keys(texts).filter((key) => written.has(key) || begun.some((beginning) => key.startsWith(beginning))))
}
