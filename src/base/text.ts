/** Text lookup. Rows live one file an area in texts/, joined by texts/index.ts. */
import { texts } from './texts/index.ts'

export type PluralSet = { one?: string; few?: string; many?: string; other?: string }
export type TextEntry = string | PluralSet
export type TextRow = { ru: TextEntry; en: TextEntry } & { [language: string]: TextEntry }
export type TextTable = Record<string, TextRow>

export const current = { language: 'ru' }

export function t(key: string, _vars?: Record<string, string | number | null | undefined>): string {
  const row = Object.hasOwn(texts, key) ? texts[key] : undefined
  const entry = row?.[current.language] ?? row?.en
  return typeof entry === 'string' ? entry : key
}
export const tr = t
