/**
 * The system's notice of a new message. It names nobody and quotes nothing, and what its click opens never leaves the page:
 * the system keeps notices, and others read them.
 */
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { t } from '../base/text.ts'
import { now, since } from '../base/time.ts'

export const NOTIFY_KEY = 'zelna_notify'
const BURST_MS = 4000
let lastAt = -Infinity

/** A browser on Android lets only a service worker show notices. */
export const canNotify = (): boolean => typeof Notification === 'function' && !/Android/.test(navigator.userAgent)

/** Wanted here, and allowed by the browser. */
export const notifyEnabled = (): boolean => device.get(NOTIFY_KEY) === '1' && canNotify() && Notification.permission === 'granted'

/** One notice for a burst of messages. */
export function fireOSNotify(onOpen: () => void): void {
  if (!notifyEnabled() || since(lastAt) < BURST_MS) return
  lastAt = now()
  try {
    const notice = new Notification('Zelna', { body: t('notify.body'), tag: 'zelna' })
    notice.onclick = () => {
      globalThis.focus()
      onOpen()
      notice.close()
    }
  } catch (error) {
    console.warn('Zelna: the system refused a notice:', messageOf(error))
  }
}

export type NotifyVerdict = 'on' | 'denied' | 'unsupported'

/** Asks the browser, once: a refusal there can only be taken back in its own settings. */
export async function allowNotices(): Promise<NotifyVerdict> {
  if (!canNotify()) return 'unsupported'
  const permission = Notification.permission === 'default'
    ? await Notification.requestPermission().catch(() => 'denied') : Notification.permission
  return permission === 'granted' ? 'on' : 'denied'
}

/** Unknown at first: the icon still bears the number of the last visit. */
let badge: number | undefined
/** The number on the icon of the installed application. */
export function updateAppBadge(unread: number): void {
  if (unread === badge || typeof navigator === 'undefined' || !('setAppBadge' in navigator)) return
  badge = unread
  // A page in a browser's tab has no icon.
  void (unread ? navigator.setAppBadge(unread) : navigator.clearAppBadge()).catch(() => {})
}
