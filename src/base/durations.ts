import { t } from './text.ts'

/** How long something will still take, as people say it: hours and minutes, minutes and seconds, or seconds. */
export function bkEta(seconds: number): string {
  const s = Math.max(0, Math.round(seconds))
  if (s >= 3600) return t('eta.hm', { h: Math.floor(s / 3600), m: Math.floor((s % 3600) / 60) })
  return s >= 60 ? t('eta.ms', { m: Math.floor(s / 60), s: s % 60 }) : t('eta.s', { s })
}
