/*
 * Turns the diagnosis's readings into labelled text, with a dash for what is missing or throws.
 */
import { t } from '../base/text.ts'
import { since } from '../base/time.ts'

export interface Row {
  label: string
  value: string
  /** Names somebody. */
  personal?: boolean
}

export interface Section {
  title: string
  rows: Row[]
}

export const MIB = 2 ** 20

export const count = (record: object): string => String(Object.keys(record).length)
export const yes = (on: boolean): string => t(on ? 'dbg.yes' : 'dbg.no')
/**
 * A time of 0 counts as none and gives the dash, like undefined.
 */
export const age = (at: number | undefined): string => (at ? `${Math.round(since(at) / 1000)} ${t('dbg.sec')}` : '—')

/** One figure that fails leaves the others standing. */
export function row(label: string, read: () => string | number | boolean | null | undefined, personal = false): Row {
  let value: ReturnType<typeof read>
  try {
    value = read()
  } catch {
    value = undefined
  }
  // Only null and undefined become the dash; 0 and an empty text are printed as they are.
  return { label, personal, value: typeof value === 'boolean' ? yes(value) : String(value ?? '—') }
}
