/** Dates, spans and counts as the screens of names write them, in the language of the page. */
import { numberLang } from '../../base/text.ts'
import { DAY_MS, now } from '../../base/time.ts'
import { formatTime } from '../../store/index.ts'

const said = (value: number, unit: string): string =>
  new Intl.NumberFormat(numberLang(), { style: 'unit', unit, unitDisplay: 'short' }).format(value)

export const count = (n: number): string => new Intl.NumberFormat(numberLang()).format(n)
export const percent = (hundredths: number): string => new Intl.NumberFormat(numberLang(), { style: 'percent' }).format(hundredths / 100)

export const fullDate = (ms: number): string => formatTime(ms, { day: '2-digit', month: '2-digit', year: 'numeric' })
export const dayAndMonth = (ms: number): string => formatTime(ms, { day: '2-digit', month: '2-digit' })

/** A rough time that is left. Above 15 seconds in steps of five, or the line would flicker. */
export function roughly(seconds: number): string {
  if (seconds >= 60) return said(Math.ceil(seconds / 60), 'minute')
  return said(seconds > 15 ? Math.ceil(seconds / 5) * 5 : Math.max(1, Math.ceil(seconds)), 'second')
}

/** A time that has passed. */
export function passed(seconds: number): string {
  if (seconds < 3600) return roughly(Math.max(1, seconds))
  return seconds < 2 * DAY_MS / 1000 ? said(Math.floor(seconds / 3600), 'hour') : said(Math.floor(seconds / 86_400), 'day')
}

/** A clock that counts: 0:42, 1:02:05. */
export function clock(seconds: number): string {
  const whole = Math.max(0, Math.ceil(seconds))
  const two = (n: number): string => String(n).padStart(2, '0')
  const minutes = Math.floor(whole / 60)
  return minutes < 60 ? `${minutes}:${two(whole % 60)}` : `${Math.floor(minutes / 60)}:${two(minutes % 60)}:${two(whole % 60)}`
}

export const nowS = (): number => now() / 1000
