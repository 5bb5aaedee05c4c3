/**
 * A call's sound on a thread of its own: whatever the page does, what is said is encoded, and what was heard goes on. The page
 * only seals the packets and carries them.
 */
import { messageOf } from '../../base/errors.ts'
import { startOpus } from '../../base/opus.ts'
import { Hearing } from './hearing.ts'
import { Speaking } from './speaking.ts'

const TICK_MS = 20

export type SoundOrder =
  /** The way to the thread that plays. */
  | { play: MessagePort }
  /** The codec that conceals gaps. */
  | { opus: WebAssembly.Module }
  /** The microphone: frame by frame, or from the thread that copies its samples. */
  | { profile: object; muted: boolean; track: ReadableStream<AudioData> }
  | { profile: object; muted: boolean; tap: MessagePort; rate: number }
  | { muted: boolean }
  | { type: number; payload: Uint8Array; seq: number; ctl: number }
  | { figures: true }
  | { least: number }
export type SoundNews =
  | { type: number; payload: Uint8Array; slot: number; ctl: number }
  | { speaking: true } | { err: string }
  | { figures: SoundFigures }
export interface SoundFigures {
  /** Absent until somebody speaks, or is heard. */
  cap: Partial<ReturnType<Speaking['figures']>>
  play: Partial<ReturnType<Hearing['figures']>>
}

const thread = self as unknown as {
  onmessage: ((event: MessageEvent<SoundOrder>) => void) | null
  postMessage(news: SoundNews, moved?: Transferable[]): void
}
let hearing: Hearing | undefined
let speaking: Speaking | undefined
let least = 0

thread.onmessage = ({ data }) => {
  if ('play' in data) {
    hearing = new Hearing(data.play)
    setInterval(() => {
      const want = Math.max(least, hearing!.tick())
      if (speaking) speaking.rxWant = want
    }, TICK_MS)
  } else if ('opus' in data) {
    startOpus(data.opus).then((opus) => hearing?.conceals(opus.decoder()), (error: unknown) => console.warn('[call] codec:', messageOf(error)))
  } else if ('seq' in data) {
    hearing?.take(data.type, data.payload, data.seq, data.ctl)
    speaking?.onPeerCtl(data.ctl)
  } else if ('figures' in data) thread.postMessage({ figures: { cap: speaking?.figures() ?? {}, play: hearing?.figures() ?? {} } })
  else if ('least' in data) least = data.least
  else if ('profile' in data) {
    speak(data).then(() => thread.postMessage({ speaking: true }), (error: unknown) => thread.postMessage({ err: messageOf(error) }))
  } else if (speaking) speaking.muted = data.muted
}

async function speak(order: Extract<SoundOrder, { profile: object }>): Promise<void> {
  const mine = new Speaking(order.profile, (type, payload, slot, ctl) => thread.postMessage({ type, payload, slot, ctl }, [payload.buffer]))
  mine.muted = order.muted
  speaking?.stop()
  speaking = mine
  await mine.start()
  if ('track' in order) return void read(order.track, mine)
  const hear = mine.listener(order.rate)
  order.tap.onmessage = ({ data }: MessageEvent<Float32Array>) => hear(data)
}

async function read(track: ReadableStream<AudioData>, mine: Speaking): Promise<void> {
  const reader = track.getReader()
  let hear: ((samples: Float32Array) => void) | undefined
  for (;;) {
    const { value: data, done } = await reader.read()
    if (done) return
    const samples = new Float32Array(data.numberOfFrames)
    try {
      data.copyTo(samples, { planeIndex: 0, format: 'f32-planar' })
      hear ??= mine.listener(data.sampleRate)
      hear(samples)
    } catch (error) {
      mine.missed()
      console.warn('[call] microphone:', messageOf(error))
    } finally {
      data.close()
    }
  }
}
