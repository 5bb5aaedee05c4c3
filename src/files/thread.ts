/**
 * The page's side of the thread that seals, opens and hashes files, so that typing stays smooth while they travel. Where no
 * thread runs, the page does the same work itself.
 */
import { IDB_GENERATION } from '../base/store-names.ts'
import { sriImport } from '../base/verified.ts'
import { ensureFileKey } from '../store/index.ts'
import type { Engine, EngineCall } from './engine/engine.ts'

export type ThreadRequest =
  | { id: 0; mod: WebAssembly.Module | null; key: Uint8Array; generation: string }
  | ({ id: number } & EngineCall)
export type ThreadAnswer = { id: number; value: unknown } | { id: number; err: string }

export interface ThreadSource {
  start(): Promise<Worker>
  core(): WebAssembly.Module | null
}
let source: ThreadSource | undefined
export function plugFilesThread(real: ThreadSource | undefined): void {
  endThread()
  source = real
}

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}
let thread: { worker: Promise<Worker>; key: Uint8Array; waiting: Map<number, Waiting> } | undefined
let lastId = 0

/** Its keys go with it. Whoever waited for an answer starts from what is stored. */
export function endThread(): void {
  const ended = thread
  thread = undefined
  ended?.worker.then((worker) => worker.terminate(), () => {})
  for (const { reject } of ended?.waiting.values() ?? []) reject(new Error('the files thread ended'))
}

function running({ start, core }: ThreadSource): NonNullable<typeof thread> {
  const key = ensureFileKey()
  // Another account, or a record read again: what the thread holds is not ours any more.
  if (thread && thread.key !== key) endThread()
  if (thread) return thread
  const waiting = new Map<number, Waiting>()
  const worker = start().then((made) => {
    made.onmessage = ({ data }: MessageEvent<ThreadAnswer>) => {
      const call = waiting.get(data.id)
      waiting.delete(data.id)
      if ('err' in data) call?.reject(new Error(data.err))
      else call?.resolve(data.value)
    }
    made.onerror = () => {
      if (thread?.waiting === waiting) endThread()
    }
    const hello: ThreadRequest = { id: 0, mod: core(), key, generation: IDB_GENERATION() }
    made.postMessage(hello)
    return made
  })
  worker.catch(() => {
    // None can run here.
    if (thread?.waiting === waiting) thread = undefined
    source = undefined
  })
  return (thread = { worker, key, waiting })
}

const answerHere = async (asked: EngineCall): Promise<unknown> => (await sriImport(() => import('./engine/engine.ts'))).answer(asked)

async function call(op: EngineCall['op'], given: unknown[]): Promise<unknown> {
  if (!source) return answerHere({ op, given } as EngineCall)
  const { worker, waiting } = running(source)
  const made = await worker.catch(() => undefined)
  if (!made) return answerHere({ op, given } as EngineCall)
  return new Promise((resolve, reject) => {
    const id = ++lastId
    waiting.set(id, { resolve, reject })
    made.postMessage({ id, op, given })
  })
}

export const engine = new Proxy({} as Engine, {
  get: (_, op: EngineCall['op']) => (...given: unknown[]) => call(op, given),
})

