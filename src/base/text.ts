/**
 * Text lookup: every word the client shows has a key. Russian and English stand side by side in texts/, one file an area; each
 * other language is one file in languages/. The build makes one file of each of them all, filled in from English, and the page
 * loads the one that it speaks: there the table below is empty. Texts are part of the release and trusted; what comes from
 * outside is only ever a value.
 */
import { texts } from './texts/index.ts'

export type PluralCategory = 'one' | 'few' | 'many' | 'other'
export type PluralSet = { [category in PluralCategory]?: string }
export type TextEntry = string | PluralSet
export type TextRow = { ru: TextEntry; en: TextEntry } & { [language: string]: TextEntry }
export type TextTable = Record<string, TextRow>
/** One language by itself, under the keys of the table. What it lacks shows the English text. */
export type Words = Record<string, TextEntry>
export type TextVars = Record<string, string | number | null | undefined>

/** Code and own name, in the order of the language picker. */
export const LANGS: readonly (readonly [code: string, name: string])[] = [
  ['ru', 'Русский'], ['uk', 'Українська'], ['en', 'English'], ['es', 'Español'], ['it', 'Italiano'], ['fr', 'Français'],
  ['de', 'Deutsch'], ['sr', 'Српски'], ['hr', 'Hrvatski'], ['me', 'Crnogorski'], ['mk', 'Македонски'], ['sq', 'Shqip'],
  ['el', 'Ελληνικά'], ['eo', 'Esperanto'], ['sw', 'Kiswahili'], ['pcm', 'Naijá'], ['ha', 'Hausa'], ['yo', 'Yorùbá'],
  ['om', 'Afaan Oromoo'], ['am', 'አማርኛ'], ['ig', 'Igbo'], ['pt', 'Português'], ['tr', 'Türkçe'],
]
export const I18N_DEFAULT = 'ru'

/** The current language. Everybody reads it, `useLanguage` alone writes it. */
export let LANG = I18N_DEFAULT
export let spoken: Words = {}

export function isLanguage(code: unknown): code is string {
  return LANGS.some(([known]) => known === code)
}

/**
 * Changes the words that `t` finds and nothing on the screen: the switch that people use is `setLang`. `words` is the language's
 * file; from the sources Russian and English need none.
 */
export function useLanguage(code: string, words: Words = {}): void {
  if (!isLanguage(code)) return
  LANG = code
  spoken = words
}

/**
 * The text of a key, with `{name}` replaced by the value given under that name. Counts go under `n` and choose the form.
 * Never fails: an unknown key comes back as itself. Values are inserted as they are, but for their direction: whoever puts the
 * result into markup escapes it first.
 */
export function t(key: string, vars?: TextVars): string {
  const instead = reworded.get(key)
  return instead ? instead.map((one) => textOf(one, vars)).join(' ') : textOf(key, vars)
}

function textOf(key: string, vars?: TextVars): string {
  const row = own(texts, key)
  const entry = own(spoken, key) ?? (row && (own(row, LANG) ?? own(row, 'en') ?? own(row, 'ru')))
  if (entry === undefined) return key
  const text = typeof entry === 'string' ? entry : pluralForm(entry, Number(vars?.n ?? 0)) ?? key
  if (!vars) return text
  return text.replace(/\{(\w+)\}/g, (_mark, name: string) => {
    const value = String(own(vars, name) ?? '')
    return FROM_RIGHT.test(value) ? apart(value) : value
  })
}
/** Hebrew, Arabic and their neighbours, and signs that turn what follows them. */
const FROM_RIGHT = /[\u0590-\u08ff\u200f\u202a-\u202e\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u
/** Between invisible signs a text has a direction of its own. Marks at its ends would change places with words of another one. */
const apart = (text: string): string => `\u2068${text}\u2069`

/** Who said it, and then what. */
export const lineOf = (who: string, words: string): string => who + (FROM_RIGHT.test(who + words) ? apart(words) : words)

/** `t` for places where a local value already has that name. */
export const tr = t

/** What a shell says in other words: those of other keys, one after the other. */
export function reword(instead: Record<string, readonly string[]>): void {
  for (const [key, others] of Object.entries(instead)) reworded.set(key, others)
}
const reworded = new Map<string, readonly string[]>()

const oneOther = new Set(
  ['en', 'es', 'it', 'de', 'el', 'sq', 'mk', 'eo', 'sw', 'pcm', 'ha', 'yo', 'om', 'am', 'ig', 'pt', 'tr'],
)

export function plCat(lang: string, n: number): PluralCategory {
  const hundreds = Math.abs(n) % 100
  const tens = hundreds % 10
  if (oneOther.has(lang)) return hundreds === 1 ? 'one' : 'other'
  if (lang === 'fr') return hundreds <= 1 ? 'one' : 'other'
  if (hundreds > 10 && hundreds < 20) return 'many'
  if (tens > 1 && tens < 5) return 'few'
  return tens === 1 ? 'one' : 'many'
}

/** The locale for date and number formatters: without it Serbian would come out in Cyrillic beside Latin texts. */
export function intlLang(code: string = LANG): string {
  return code === 'sr' || code === 'me' ? 'sr-Latn' : code
}

/** For figures. Engines that do not know a language would write them in the system's own. */
export const numberLang = (): string[] => [intlLang(), COMMA.has(LANG) ? 'es' : 'en']
const COMMA = new Set(['mk', 'sq', 'eo'])

function pluralForm(set: PluralSet, n: number): string | undefined {
  return set[plCat(LANG, n)] ?? set.many ?? set.other ?? set.one
}

/** Own properties only: a key or a placeholder named "constructor" must not find what every object inherits. */
function own<T>(table: Record<string, T>, name: string): T | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}
