/** The unlock screen and the security settings. */
export { openUnlockScreen, unlockFlow } from './unlock.view.ts'
