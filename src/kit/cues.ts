/**
 * What the client lets people hear and feel. Every sound is made here, on one audio context that voice notes and calls
 * share. The choices belong to this device. A cue that cannot be given is simply missed: nothing here fails.
 */
import { device } from '../base/device.ts'

export const SOUND_KEY = 'zelna_sound'
export const SOUND_VOL_KEY = 'zelna_sound_vol'
export const SOUND_INCHAT_KEY = 'zelna_sound_inchat'
export const SOUND_SENT_KEY = 'zelna_sound_sent'
export const VIB_KEY = 'zelna_vib'

export const soundPref = (): string => device.get(SOUND_KEY) || 'default'
export const inChatSoundOn = (): boolean => device.isOn(SOUND_INCHAT_KEY)
export const sentSoundOn = (): boolean => device.isOn(SOUND_SENT_KEY)
export const vibOn = (): boolean => device.isOn(VIB_KEY)

export function soundVol(): number {
  const stored = device.get(SOUND_VOL_KEY)
  const volume = stored?.trim() ? Number(stored) : NaN
  return Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : 0.7
}

let audioCtx: AudioContext | undefined
let sounding = 0
let resting: ReturnType<typeof setTimeout> | undefined
const REST_MS = 3000

/** Cues that have not ended. Those that were due while nothing could sound would all be heard in the same moment, at the first touch. */
const due = new Set<AudioScheduledSourceNode>()

/** Made on first need, and woken when it sleeps. Phones also stop it when the page is left or somebody calls, and leave it so. */
export function ensureAudio(): AudioContext {
  audioCtx ??= new AudioContext()
  if (audioCtx.state !== 'running') {
    for (const missed of due) missed.disconnect()
    due.clear()
    void audioCtx.resume().catch(() => {})
  }
  rest()
  return audioCtx
}

/** Awake it keeps the device's sound running, and empties a phone's battery in silence. */
function rest(): void {
  clearTimeout(resting)
  resting = setTimeout(() => {
    if (!sounding) void audioCtx?.suspend().catch(() => {})
  }, REST_MS)
}

/** Keeps the shared context awake until this has ended. */
export function sounds(source: AudioScheduledSourceNode): void {
  sounding++
  source.addEventListener('ended', () => {
    sounding--
    rest()
  }, { once: true })
}

function cue(source: AudioScheduledSourceNode): void {
  due.add(source)
  source.addEventListener('ended', () => due.delete(source), { once: true })
  sounds(source)
}

/** Hz, seconds from now, seconds long, loudness at full volume. */
type Tone = readonly [frequency: number, start: number, length: number, peak: number]

const PRESETS: Readonly<Record<string, readonly Tone[]>> = {
  default: [[680, 0, 0.28, 0.14]],
  beep2: [[760, 0, 0.13, 0.16], [520, 0.17, 0.17, 0.16]],
  ding: [[1175, 0, 0.12, 0.09], [1568, 0.055, 0.22, 0.075]],
  off: [],
}
const SENT: readonly Tone[] = [[990, 0, 0.07, 0.1]]

function play(tones: readonly Tone[], volume: number): void {
  try {
    const audio = ensureAudio()
    for (const [frequency, start, length, peak] of tones) tone(frequency, audio.currentTime + start, length, peak, volume)
  } catch {
    // No audio output here.
  }
}

/** One soft blip at a time of the shared context, which its caller made sure of. */
export function tone(frequency: number, at: number, length: number, peak: number, volume = soundVol()): void {
  const loudness = peak * volume
  if (!audioCtx || loudness < 0.0002) return
  const audio = audioCtx
  const swing = audio.createOscillator()
  const gain = audio.createGain()
  swing.frequency.value = frequency
  gain.gain.setValueAtTime(0.0001, at)
  gain.gain.exponentialRampToValueAtTime(loudness, at + 0.012)
  gain.gain.exponentialRampToValueAtTime(0.0001, at + length)
  swing.connect(gain).connect(audio.destination)
  cue(swing)
  swing.start(at)
  swing.stop(at + length + 0.03)
}

let oohLoad: Promise<AudioBuffer | undefined> | undefined

async function loadOoh(audio: AudioContext): Promise<AudioBuffer | undefined> {
  try {
    const answer = await fetch('/sounds/ooh.mp3')
    return answer.ok ? await audio.decodeAudioData(await answer.arrayBuffer()) : undefined
  } catch {
    return undefined
  }
}

/** The one recorded sound. It is fetched once; a device without it hears two notes instead. */
export async function playOoh(volume = soundVol()): Promise<void> {
  try {
    const audio = ensureAudio()
    const sound = await (oohLoad ??= loadOoh(audio))
    if (!sound) return play(PRESETS.beep2!, volume)
    if (volume < 0.002) return
    const source = new AudioBufferSourceNode(audio, { buffer: sound })
    source.connect(new GainNode(audio, { gain: volume })).connect(audio.destination)
    cue(source)
    source.start()
  } catch {
    // No audio output here.
  }
}

/** `volume` replaces the device's own, for a preview. */
export function playSound(which: string, volume = soundVol()): void {
  if (which === 'ooh') void playOoh(volume)
  else play(Object.hasOwn(PRESETS, which) ? PRESETS[which]! : PRESETS.default!, volume)
}

/** What a whole day brought comes in one second, and would be many times as loud as one message. */
function playMessage(volume?: number): void {
  if (audioCtx?.state !== 'running' || !due.size) playSound(soundPref(), volume)
}
export const playIncomingSound = (): void => playMessage()
/** For a message that lands under the reader's eyes. */
export const playInChatSound = (): void => playMessage(soundVol() / 4)
export function playSentSound(): void {
  if (sentSoundOn()) play(SENT, soundVol())
}

export const canVibrate = (): boolean => typeof navigator !== 'undefined' && typeof navigator.vibrate === 'function'

/** Milliseconds, on and off in turn. */
export function buzz(pattern: number | number[]): void {
  // Before the first touch the browser refuses, and says so in the console.
  if (!vibOn() || !canVibrate() || navigator.userActivation?.hasBeenActive === false) return
  try {
    navigator.vibrate(pattern)
  } catch {
    // A page inside another one may be forbidden to.
  }
}
export const vibrateMsg = (): void => buzz([30, 50, 30])
export const vibrateCall = (): void => buzz([200, 300, 200])
export const vibrateTick = (): void => buzz(8)
