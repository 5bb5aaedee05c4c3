/** What the client takes from the platform around it. */
export { allowNotices, canNotify, fireOSNotify, NOTIFY_KEY, notifyEnabled, updateAppBadge, type NotifyVerdict } from './notices.ts'
export { healLoopback } from './loopback.ts'
