/** The unlock screen and the security settings. */
export { realLockPage } from './page.view.ts'
export { openUnlockScreen, unlockFlow } from './unlock.view.ts'
