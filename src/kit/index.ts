/** What logic takes from the kit. The pieces of the screens are in index.view.ts. */
export type { IconName } from './icons.ts'
export {
  buzz, canVibrate, ensureAudio, inChatSoundOn, playInChatSound, playIncomingSound, playSentSound, playSound,
  sentSoundOn, sounds, SOUND_INCHAT_KEY, SOUND_KEY, SOUND_SENT_KEY, SOUND_VOL_KEY, soundPref, soundVol, VIB_KEY, vibOn,
  vibrateCall, vibrateMsg, tone, vibrateTick,
} from './cues.ts'
export { micMsgKey, micReason, type MicReason } from './microphone.ts'
