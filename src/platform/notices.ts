/**
 * The system's notice of a new message. It names nobody and quotes nothing, and what its click opens never leaves the page:
 * the system keeps notices, and others read them. Behind a disguise it is one of the disguise, and says nothing at all.
 */
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { t } from '../base/text.ts'
import { now, since } from '../base/time.ts'
import { outerFace } from '../decoys/face.ts'
import { MESSAGE_TAG, MONEY_TAG } from './worker/names.ts'

export const NOTIFY_KEY = 'zelna_notify'
const BURST_MS = 4000
const MONEY_MAX = 120
let lastAt = -Infinity

/** Notices that a shell shows, with a permission of their own. */
export interface ShellNotices {
  allowed(): boolean
  ask(): Promise<boolean>
  show(title: string, body: string): void
  /** In a place of its own. A shell without one shows nothing: what it shows of messages is not borrowed. */
  showMoney(title: string, body: string): void
  /** Something came while nobody looked, whether notices are wanted or not. */
  arrived?(): void
  /** Notices were just switched on or off. */
  switched?(): void
}
let shellNotices: ShellNotices | undefined
export function plugNotices(real: ShellNotices | undefined): void {
  shellNotices = real
}

/** A browser on Android lets only a service worker show notices. */
const byWorker = (): boolean => /Android/.test(navigator.userAgent)
const canNotify = (): boolean =>
  !!shellNotices || (typeof Notification === 'function' && (!byWorker() || 'serviceWorker' in navigator))

/** Wanted here, and allowed by the browser. */
export const notifyEnabled = (): boolean => device.isOn(NOTIFY_KEY)
  && (shellNotices ? shellNotices.allowed() : canNotify() && Notification.permission === 'granted')

/** Of the newest notice that the worker or a shell showed: each takes the place of the one before. */
let openNewest = (): void => {}
export const noticeClicked = (): void => openNewest()

/** One notice for a burst of messages. */
export function fireOSNotify(onOpen: () => void): void {
  const body = t('notify.body')
  shellNotices?.arrived?.()
  if (!notifyEnabled() || since(lastAt) < BURST_MS) return
  lastAt = now()
  openNewest = onOpen
  if (shellNotices) return shellNotices.show('Zelna', body)
  showInBrowser(MESSAGE_TAG, body, onOpen)
}

/** Of money, beside the notice of a message: it takes nothing's place, and no message is silent for it. */
export function fireWalletNotice(body: string): void {
  if (!notifyEnabled()) return
  const text = body.slice(0, MONEY_MAX)
  if (shellNotices) shellNotices.showMoney('Zelna', text)
  else showInBrowser(MONEY_TAG, text, () => {})
}

/** On a desktop the page shows its notices itself. */
let ownNewest: Notification | undefined

/**
 * Whoever looks has seen it. A notice that stayed would go on to speak of a new message, and the next one would take its place without
 * a sound.
 */
export function noticesSeen(): void {
  ownNewest?.close()
  ownNewest = undefined
  // Also what the worker showed while the client was closed.
  void globalThis.navigator?.serviceWorker?.getRegistration()
    .then((worker) => worker?.getNotifications?.({ tag: MESSAGE_TAG })).then((shown) => shown?.forEach((notice) => notice.close())).catch(() => {})
}

function showInBrowser(tag: string, body: string, onOpen: () => void): void {
  const { name, disguised } = outerFace()
  const words = { body: disguised ? '' : body, tag }
  if (byWorker()) {
    // Whichever is there: a page that began without a network could not compare it with its release, and registered none.
    void navigator.serviceWorker.getRegistration().then((worker) => worker?.showNotification(name, words)).catch(() => {})
    return
  }
  try {
    const notice = new Notification(name, words)
    if (tag === MESSAGE_TAG) ownNewest = notice
    notice.onclick = () => {
      globalThis.focus()
      onOpen()
      notice.close()
    }
  } catch (error) {
    console.warn('Zelna: the system refused a notice:', messageOf(error))
  }
}

export const noticesSwitched = (): void => shellNotices?.switched?.()

export type NotifyVerdict = 'on' | 'denied' | 'unsupported'

/** Asks the browser, once: a refusal there can only be taken back in its own settings. */
export async function allowNotices(): Promise<NotifyVerdict> {
  if (shellNotices) return (await shellNotices.ask()) ? 'on' : 'denied'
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
