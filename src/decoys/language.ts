/**
 * A disguise speaks the browser's language, whatever Zelna is set to: it must not show that it knows of that. Here a row has every
 * language that it speaks.
 */
import type { TextRow } from '../base/text.ts'

export function theirLanguage(row: TextRow): string {
  const code = navigator.language.split('-')[0]!.toLowerCase()
  return Object.hasOwn(row, code) ? code : 'en'
}

export const inTheirs = (row: TextRow): string => String(row[theirLanguage(row)])
