/** The page's side of the codec's thread. It starts with the first chat that offers voice, or with the first note. */
import opusCode from '@evan/opus/wasm/opus.wasm?url'
import { sleep, whenIdle } from '../../base/time.ts'
import { sriCode, sriWorkerUrl } from '../../base/verified.ts'
import codecWorker from './codec.worker.ts?worker&url'
import type { CodecAnswer, CodecOrder } from './codec.worker.ts'
import type { Note } from './note.ts'

interface Waiting {
  resolve(value: CodecAnswer & { value: unknown }): void
  reject(error: Error): void
}
export interface Codec {
  add(run: Float32Array): void
  /** Nothing, when nothing was added. */
  finish(): Promise<Note | undefined>
  drop(): void
  read(file: Uint8Array, mostSeconds: number): Promise<Float32Array>
}

/** A note of a minute takes a slow phone a few seconds. */
const SILENT_MS = 30_000
const GRACE_MS = 5000

let starting: Promise<Codec> | undefined

/** Whoever comes after a failure tries again: the network may be back. */
export function codec(): Promise<Codec> {
  starting ??= start()
  const mine = starting
  mine.catch(() => forget(mine))
  return mine
}
function forget(which: Promise<Codec> | undefined): void {
  if (starting === which) starting = undefined
}

async function start(): Promise<Codec> {
  const [url, code] = await Promise.all([sriWorkerUrl(codecWorker), sriCode(opusCode)])
  const mine = starting
  const worker = new Worker(url, { type: 'module' })
  const waiting = new Map<number, Waiting>()
  let lastId = 0
  let ended = false
  worker.onmessage = ({ data }: MessageEvent<CodecAnswer>) => {
    const call = waiting.get(data.id)
    waiting.delete(data.id)
    if ('err' in data) call?.reject(new Error(data.err))
    else call?.resolve(data)
  }
  const end = (): void => {
    forget(mine)
    ended = true
    worker.terminate()
    for (const { reject } of waiting.values()) reject(new Error('the codec ended'))
    waiting.clear()
  }
  worker.onerror = end
  const tell = (order: CodecOrder, moved: Transferable[] = []): void => worker.postMessage(order, moved)
  const ask = async <T>(order: (id: number) => CodecOrder): Promise<T> => {
    if (ended) throw new Error('the codec ended')
    const id = ++lastId
    const answer = new Promise<{ value: unknown }>((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      tell(order(id))
    })
    // A system that needs memory ends threads without a word. A page that slept hears the answer first.
    void sleep(SILENT_MS).then(() => sleep(GRACE_MS)).then(() => waiting.has(id) && end())
    return (await answer).value as T
  }
  // Else somebody would speak for a minute to a codec that never began.
  await ask((id) => ({ id, code }))
  return {
    add: (run) => tell({ run }, [run.buffer]),
    finish: () => ask((id) => ({ id, end: 'keep' })),
    drop: () => void ask((id) => ({ id, end: 'drop' })).catch(() => {}),
    read: (file, mostSeconds) => ask((id) => ({ id, file, mostSeconds })),
  }
}

const IDLE_MS = 3000
let warmed = false

/** Once a run, while nothing else happens: the first press then finds the codec ready. */
export function prewarmVoice(): void {
  if (warmed) return
  warmed = true
  whenIdle(() => void codec().catch(() => {}), IDLE_MS)
}
