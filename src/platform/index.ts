/** What the client takes from the platform around it. */
export {
  allowNotices, fireOSNotify, fireWalletNotice, NOTIFY_KEY, noticeClicked, noticesSeen, noticesSwitched, notifyEnabled, plugNotices, updateAppBadge,
  type ShellNotices,
} from './notices.ts'
export { holdPrompt } from './install/prompt.ts'
export { healLoopback } from './loopback.ts'
export { nsReleaseCkpt } from './updates/checkpoint.ts'
export { rememberLanguage, startWorker } from './worker/start.ts'
export { disablePushNotifications, enablePushNotifications, leaveOnlyPage, subscribeQueues } from './worker/push.ts'
