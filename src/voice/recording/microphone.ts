/**
 * From the microphone to the codec: a chain that lifts a soft voice and tames a loud one, and a tap for the waves on the
 * screen. Nothing of it reaches the speakers.
 */
import { sriPrefetch } from '../../base/verified.ts'
import { micMsgKey, micReason } from '../../kit/index.ts'
import type { NoteKey } from '../../state/notes.ts'
import { codec } from '../codec/thread.ts'
import type { Note } from '../codec/note.ts'
import { OPUS_RATE } from '../../base/opus.ts'
import { audioSession } from '../session.ts'
import tapWorklet from './tap.worklet.ts?worker&url'

/** What the person is told. */
export class VoiceTrouble extends Error {
  constructor(readonly key: NoteKey, cause?: unknown) {
    super(key, { cause })
  }
}

export interface Microphone {
  /** How loud it is right now, from 0 to 1. */
  level(): number
  pause(): void
  /** False: nothing would be heard any more. */
  resume(): boolean
  /** Lets go of the microphone. Nothing, when no sound came. */
  finish(): Promise<Note | undefined>
  drop(): void
}

/** Open right now, also for a note that was given up: none may stay. */
const inputs = new Set<MediaStream>()
export const voiceInputs = (): number => inputs.size

const FLUSH_MS = 2500
const FIRST_SOUND_MS = 5000

/**
 * Inside the press: elsewhere a context may stay silent. `gone`: the person thought better of it. `lost`: a headset was switched
 * off, or a phone took the microphone for a call; from then on there is only silence.
 */
export async function openMicrophone(gone: () => boolean, lost: () => void): Promise<Microphone | undefined> {
  let context = new AudioContext({ sampleRate: OPUS_RATE })
  let stream: MediaStream | undefined
  let tap: AudioWorkletNode | undefined
  const release = (): void => {
    // What is still on its way would open the next recording.
    if (tap) tap.port.onmessage = null
    for (const track of stream?.getTracks() ?? []) track.stop()
    if (stream) inputs.delete(stream)
    if (context.state !== 'closed') void context.close().catch(() => {})
  }
  try {
    void context.resume().catch(() => {})
    const opus = await codec().catch((error: unknown) => fail('sys.voiceCodecLoad', error))
    if (gone()) return void release()
    audioSession('play-and-record')
    if (!(await sriPrefetch(tapWorklet))) fail('sys.voiceCodecInit')
    if (gone()) return void release()
    const audio = { echoCancellation: true, noiseSuppression: true, autoGainControl: true }
    stream = await navigator.mediaDevices.getUserMedia({ audio }).catch((error: unknown) => fail(micMsgKey(micReason(error), 'sys.voiceNoMic'), error))
    inputs.add(stream)
    if (gone()) return void release()

    let source: AudioNode
    try {
      source = context.createMediaStreamSource(stream)
    } catch {
      // Some browsers let no microphone into a context of another rate.
      void context.close()
      context = new AudioContext()
      source = context.createMediaStreamSource(stream)
    }
    await context.audioWorklet.addModule(tapWorklet)
    if (gone()) return void release()
    const meter = new AnalyserNode(context, { fftSize: 256, smoothingTimeConstant: 0.78 })
    source.connect(meter)
    tap = new AudioWorkletNode(context, 'voice-tap', { numberOfOutputs: 0, channelCount: 1, channelCountMode: 'explicit' })
    voiceChain(context, source).connect(tap)
    const { first, rest } = listen(tap.port, opus.add)
    // It was allowed, and says nothing.
    if (!(await within(first, FIRST_SOUND_MS))) fail('mic.busy')

    const track = stream.getAudioTracks()[0]!
    track.onended = track.onmute = lost
    const levels = new Uint8Array(128)
    return {
      level() {
        meter.getByteTimeDomainData(levels)
        return Math.min(1, 3.2 * Math.sqrt(levels.reduce((sum, one) => sum + ((one - 128) / 128) ** 2, 0) / levels.length))
      },
      pause: () => void context.suspend().catch(() => {}),
      resume() {
        if (track.readyState === 'ended' || track.muted) return false
        void context.resume().catch(() => {})
        return true
      },
      async finish() {
        // A sleeping context hands nothing over.
        await within(context.resume().catch(() => {}), FLUSH_MS)
        await within(rest(), FLUSH_MS)
        release()
        return opus.finish()
      },
      drop() {
        release()
        opus.drop()
      },
    }
  } catch (error) {
    release()
    throw error instanceof VoiceTrouble ? error : new VoiceTrouble('sys.voiceCodecInit', error)
  }
}

function fail(key: NoteKey, cause?: unknown): never {
  throw new VoiceTrouble(key, cause)
}

/** `rest`: settles when everything that was heard until now is with the codec. */
function listen(port: MessagePort, add: (run: Float32Array) => void): { first: Promise<true>; rest(): Promise<true> } {
  let heard: (yes: true) => void
  let ended: (yes: true) => void
  const first = new Promise<true>((done) => (heard = done))
  const end = new Promise<true>((done) => (ended = done))
  port.onmessage = ({ data }: MessageEvent<Float32Array | null>) => {
    if (!data) return ended(true)
    add(data)
    heard(true)
  }
  return {
    first,
    rest() {
      port.postMessage(null)
      return end
    },
  }
}

const within = <T>(what: Promise<T>, ms: number): Promise<T | undefined> =>
  Promise.race([what, new Promise<undefined>((done) => setTimeout(done, ms))])

export function voiceChain(context: BaseAudioContext, source: AudioNode): AudioNode {
  const rumble = new BiquadFilterNode(context, { type: 'highpass', frequency: 80, Q: 0.707 })
  const lift = new DynamicsCompressorNode(context, { threshold: -26, knee: 10, ratio: 2, attack: 0.005, release: 0.25 })
  const limit = new DynamicsCompressorNode(context, { threshold: -3, knee: 0, ratio: 20, attack: 0.001, release: 0.1 })
  return source.connect(rumble).connect(lift).connect(limit)
}
