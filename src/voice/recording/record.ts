/**
 * One recording at a time, for the conversation in which it began. What was spoken is dropped by the person, or with the
 * account when that locks, and by nothing else: a note that may not leave just now waits in its sheet.
 */
import { hush, isRecording, joinAudible, mayLeaveUnasked } from '../../base/audible.ts'
import { messageOf } from '../../base/errors.ts'
import { markDirty, toast } from '../../base/screens.ts'
import { signal } from '../../base/signal.ts'
import { t } from '../../base/text.ts'
import { now } from '../../base/time.ts'
import { conversation, shownConversation, type PreparedFile } from '../../chats/index.ts'
import { lockBusy } from '../../lock/index.ts'
import type { NoteKey } from '../../state/notes.ts'
import type { ConversationKey } from '../../state/types.ts'
import { addNote } from '../../store/index.ts'
import { amSecondary, mayChange, save } from '../../vault/index.ts'
import { endVoicePlayback } from '../playing/player.ts'
import { voiceSent } from '../sent.ts'
import { openMicrophone, VoiceTrouble, type Microphone } from './microphone.ts'

/** Seconds. */
export const VOICE_MAX = 60
const TICK_MS = 250
/** More than lies between two ticks, even behind another window: the clock was set, or a laptop slept in the middle of a word. */
const LEAP_MS = 2000

interface Recording {
  key: ConversationKey
  phase: 'preparing' | 'recording' | 'paused' | 'ending'
  microphone?: Microphone
  /** What was recorded up to the last tick or pause, and when recording went on from there. */
  before: number
  since: number
  tick?: ReturnType<typeof setInterval>
  /** Ended, but kept from leaving. */
  made?: PreparedFile
}
let running: Recording | undefined
const recorder = joinAudible({
  // A microphone that is only about to open would open into the call that rings.
  rest: () => (running?.phase === 'preparing' ? cancelVoiceRec() : pauseVoiceRec()),
  records: () => !!running,
  shownIn: () => (running && running.phase !== 'ending' ? 'voiceModal' : undefined),
  // The sheet comes back, and what was spoken with it.
  unseen() {
    pauseVoiceRec()
    recordingChanged.emit()
  },
})
/** Notes on their way out, until a copy of each lies on this device. */
let leaving = 0

/**
 * No lock cuts off what is being said, or what was said and leaves. One that rests holds none off, nor does one that waits for leave to
 * use the microphone: both may do so for hours.
 */
const holdLock = (): void => lockBusy('voice', leaving > 0 || running?.phase === 'recording' || running?.phase === 'ending')

/** The sheet follows. */
export const recordingChanged = signal()

export const voiceRec = (): Readonly<Recording> | undefined => running
export const voiceElapsedMs = ({ phase, before, since }: Readonly<Recording>): number =>
  before + (phase === 'recording' ? Math.min(LEAP_MS, Math.max(0, now() - since)) : 0)

/** `painted`: settles once the sheet is on the screen; what is slow comes after it. */
export async function startVoiceRec(painted: () => Promise<unknown>, open = openMicrophone): Promise<void> {
  const chat = shownConversation()
  if (isRecording() || !chat?.takesRecordings) return
  if (!mayChange()) return
  if (chat.maySend && !(await chat.maySend())) return
  if (isRecording()) return
  hush(recorder)
  endVoicePlayback()
  if (!globalThis.isSecureContext || !navigator.mediaDevices?.getUserMedia) return say(chat.key, 'sys.voiceNoHttps')

  const mine: Recording = { key: chat.key, phase: 'preparing', before: 0, since: 0 }
  running = mine
  recordingChanged.emit()
  const gone = (): boolean => running !== mine
  await painted()
  if (gone()) return
  try {
    const microphone = await open(gone, () => {
      if (gone() || mine.phase !== 'recording') return
      pauseVoiceRec()
      toast(t('voice.micGone'))
    })
    if (!microphone || gone()) return microphone?.drop()
    mine.microphone = microphone
    Object.assign(mine, { phase: 'recording', since: now() })
    mine.tick = setInterval(() => tick(mine), TICK_MS)
    holdLock()
    recordingChanged.emit()
  } catch (error) {
    console.warn('Zelna: recording:', messageOf(error))
    if (gone()) return
    end(mine)
    say(mine.key, error instanceof VoiceTrouble ? error.key : 'sys.voiceCodecInit')
  }
}

function say(key: ConversationKey, text: NoteKey): void {
  addNote(key, text)
  save('voice')
  markDirty('chat')
}

function tick(mine: Recording): void {
  Object.assign(mine, { before: voiceElapsedMs(mine), since: now() })
  if (mine.phase === 'recording' && mine.before >= VOICE_MAX * 1000) {
    // A notice may have led to another chat behind the sheet.
    if (mayLeaveUnasked(recorder) && shownConversation()?.key === mine.key) void stopVoiceRecAndSend()
    else pauseVoiceRec()
  }
  recordingChanged.emit()
}

function end(mine: Recording): void {
  clearInterval(mine.tick)
  if (running === mine) running = undefined
  recordingChanged.emit()
  holdLock()
}

export function pauseVoiceRec(): void {
  if (running?.phase !== 'recording') return
  running.before = voiceElapsedMs(running)
  running.phase = 'paused'
  running.microphone?.pause()
  recordingChanged.emit()
  holdLock()
}

export function voiceTogglePause(): void {
  if (running?.phase === 'recording') return pauseVoiceRec()
  if (running?.phase !== 'paused' || running.made || running.before >= VOICE_MAX * 1000) return
  if (!running.microphone?.resume()) return toast(t('voice.micGone'))
  Object.assign(running, { phase: 'recording', since: now() })
  holdLock()
  recordingChanged.emit()
}

export function cancelVoiceRec(): void {
  const mine = running
  if (!mine || mine.phase === 'ending') return
  end(mine)
  if (!mine.made) mine.microphone?.drop()
}

export async function stopVoiceRecAndSend(): Promise<void> {
  const mine = running
  if (!mine?.microphone || mine.phase === 'ending') return
  if (amSecondary()) return keep(mine)
  const seconds = Math.min(VOICE_MAX, Math.max(1, Math.round(voiceElapsedMs(mine) / 1000)))
  mine.before = voiceElapsedMs(mine)
  mine.phase = 'ending'
  holdLock()
  recordingChanged.emit()
  mine.made ??= await made(mine.microphone, seconds)
  if (amSecondary()) return keep(mine)
  leaving++
  end(mine)
  try {
    await leave(mine)
  } finally {
    leaving--
    holdLock()
  }
}

async function leave({ key, made }: Recording): Promise<void> {
  const chat = conversation(key)
  if (!chat?.sendFile) return
  if (!made) return say(key, 'sys.voiceLost')
  if (await chat.sendFile(made)) voiceSent.emit(key)
}

/** Another tab writes now. The note can be sent once this one does again. */
function keep(mine: Recording): void {
  if (mine.phase === 'recording') pauseVoiceRec()
  mine.phase = 'paused'
  recordingChanged.emit()
  holdLock()
  toast(t('tab.readonly'))
}

async function made(microphone: Microphone, dur: number): Promise<PreparedFile | undefined> {
  const note = await microphone.finish().catch(() => undefined)
  return note && {
    bytes: new Blob([note.bytes as BlobPart]), name: 'file', mime: 'audio/ogg; codecs=opus', own: true,
    as: { kind: 'voice', dur, wave: note.wave },
  }
}
