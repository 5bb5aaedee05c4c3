/** Times in words. A day ends at this device's midnight, everywhere. */
import { intlLang, LANG, t } from '../base/text.ts'
import { DAY_MS, hhmm, now } from '../base/time.ts'

/** One formatter a language and kind for the life of the page: a list formats one for every row. */
const formatters = new Map<string, Intl.DateTimeFormat>()
function formatter(kind: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const name = `${LANG} ${kind}`
  let made = formatters.get(name)
  if (!made) {
    try {
      made = new Intl.DateTimeFormat(intlLang(), options)
    } catch {
      made = new Intl.DateTimeFormat(undefined, options)
    }
    formatters.set(name, made)
  }
  return made
}

const startOfDay = (time: number): number => new Date(time).setHours(0, 0, 0, 0)
/** Whole days between two dates; one of 23 or 25 hours counts as one. */
const daysBetween = (from: number, to: number): number => Math.round((startOfDay(to) - startOfDay(from)) / DAY_MS)
const sameYear = (a: number, b: number): boolean => new Date(a).getFullYear() === new Date(b).getFullYear()

/** How long ago, in the largest whole unit. */
export function relTime(time: number): string {
  if (!time) return ''
  const seconds = Math.floor((now() - time) / 1000)
  if (seconds < 60) return t('time.now')
  if (seconds < 3600) return t('time.min', { n: Math.floor(seconds / 60) })
  if (seconds < 86_400) return t('time.hour', { n: Math.floor(seconds / 3600) })
  return t('time.day', { n: Math.floor(seconds / 86_400) })
}

/** The stamp of a chat's last message. */
export function listTime(time: number): string {
  if (!time) return ''
  const days = daysBetween(time, now())
  if (days <= 0) return hhmm(time)
  if (days === 1) return t('time.yesterday')
  if (days < 7) return formatter('weekday', { weekday: 'short' }).format(time)
  if (sameYear(time, now())) return formatter('day', { day: 'numeric', month: 'short' }).format(time)
  return formatter('date', { day: '2-digit', month: '2-digit', year: '2-digit' }).format(time)
}

/** For a list that reaches far back. */
export const fmtDate = (time: number): string => formatter('plain date', { dateStyle: 'short' }).format(time)

/** The line between two days of a conversation. */
export function dateSepLabel(time: number, nowMs = now()): string {
  if (!time) return ''
  const days = daysBetween(time, nowMs)
  if (days <= 0) return t('date.today')
  if (days === 1) return t('date.yesterday')
  return dayAndMonth(time, !sameYear(time, nowMs))
}

/** "25 октября 2024": in the case a date takes, without what some languages put behind the year. */
function dayAndMonth(time: number, withYear: boolean): string {
  const parts = formatter(withYear ? 'long year' : 'long', { day: 'numeric', month: 'long', ...(withYear ? { year: 'numeric' } : {}) })
    .formatToParts(time)
    .filter((part) => part.type !== 'era')
  const end = parts.findLastIndex((part) => part.type === 'day' || part.type === 'month' || part.type === 'year')
  return parts.slice(0, end + 1).map((part) => part.value).join('').trim()
}

/** The same for all times of one local day: where it changes, a separator stands. */
export function dayKey(time: number): number {
  const date = new Date(time)
  return date.getFullYear() * 10_000 + (date.getMonth() + 1) * 100 + date.getDate()
}

/** Minutes and seconds of a clip or a call. */
export function fmtDur(seconds: number): string {
  const whole = Math.max(0, Math.round(Number(seconds) || 0))
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}
