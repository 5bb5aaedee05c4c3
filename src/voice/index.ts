/**
 * Voice notes: from the microphone to a file, and from a file to the ear. Read recording/record.ts, then playing/player.ts;
 * codec/ holds the one real codec, on a thread of its own.
 */
export { audioSession } from './session.ts'
export { joinVoice } from './joints.ts'
export { prewarmVoice } from './codec/thread.ts'
export { endVoicePlayback, voiceClipForget, voiceClipsClear, voiceForgetOrigin } from './playing/player.ts'
export { isOlderVoice, switchVoice, voiceFigures } from './playing/figures.ts'
export { refollowLockScreen } from './playing/lock-screen.ts'
export { playSilence } from './playing/silence.ts'
export { voiceSent } from './sent.ts'
