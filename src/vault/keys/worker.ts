/**
 * The page's side of the thread that derives keys. Its memory only grows, so it is ended after heavy work and started
 * anew on demand.
 */
import type { DerivationAnswer, DerivationRequest } from '../../core/index.ts'

const ANSWER_MS = 30_000

type WithoutFrame<R> = R extends unknown ? Omit<R, 'id' | 'mod'> : never
export type Derivation = WithoutFrame<DerivationRequest>

export interface WorkerSource {
  /** Starts a thread from verified bytes; rejects where none can run. */
  start(): Promise<Worker>
  /** Verifies the thread's file early, so that the first unlock finds it ready. */
  prepare(): void
  /** The core's verified code, as the page compiled it at its own start. */
  core(): WebAssembly.Module | null
}
let source: WorkerSource = {
  start: async () => {
    throw new Error('no worker here')
  },
  prepare() {},
  core: () => null,
}
export function plugWorker(real: WorkerSource): void {
  source = real
}

export const argonWorkerPrecheck = (): void => source.prepare()

interface Request {
  resolve(key: Uint8Array): void
  reject(error: Error): void
  timer: ReturnType<typeof setTimeout>
}
const requests = new Map<number, Request>()
let lastId = 0
let worker: Promise<Worker> | undefined
/** The same once it runs: it must be gone before anybody starts its work again. */
let running: Worker | undefined

function shared(): Promise<Worker> {
  if (worker) return worker
  const starting = source.start().then((thread) => {
    thread.onmessage = ({ data }: MessageEvent<DerivationAnswer>) => {
      const request = requests.get(data.id)
      if (!request) return
      settle(data.id)
      if (data.ok) request.resolve(data.key)
      else request.reject(new Error(data.err || 'argon'))
    }
    thread.onerror = () => end('argon worker error')
    if (worker === starting) running = thread
    else thread.terminate()
    return thread
  })
  worker = starting
  starting.catch(() => {
    if (worker === starting) worker = undefined
  })
  return starting
}

function settle(id: number): void {
  clearTimeout(requests.get(id)?.timer)
  requests.delete(id)
}

function end(why: string): void {
  running?.terminate()
  worker = running = undefined
  for (const [id, request] of [...requests]) {
    settle(id)
    request.reject(new Error(why))
  }
}

/** Gives the thread's memory back. What it had not answered is computed by its callers. */
export const _terminateArgonWorker = (): void => end('worker recycled')

/** One derivation on the shared thread; rejects when it fails, or gives no answer in 30 s. */
export function _argonCall(derivation: Derivation): Promise<Uint8Array> {
  const id = ++lastId
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      settle(id)
      // It would go on computing while the caller starts the same work: a weak phone has no memory for both.
      end('worker recycled')
      reject(new Error('argon timeout'))
    }, ANSWER_MS)
    requests.set(id, { resolve, reject, timer })
    shared().then(
      (thread) => requests.has(id) && thread.postMessage({ ...derivation, id, mod: source.core() }),
      (error: Error) => {
        settle(id)
        reject(error)
      },
    )
  })
}

/** An error that says where an export or import failed, and whether any thread ran at all. */
export interface StagedError extends Error {
  bkStage?: 'kdf' | 'write'
  noWorker?: boolean
}
/** Names the stage of a failure, unless it is named already. */
export function bkTag(failure: unknown, stage: NonNullable<StagedError['bkStage']>): StagedError {
  const error: StagedError = failure instanceof Error ? failure : new Error(String(failure))
  error.bkStage ??= stage
  return error
}

/** One derivation on a thread of its own: one that already holds memory could not get so much more. */
export async function _argonOnce(derivation: Derivation, ms: number): Promise<Uint8Array> {
  if (!requests.size) _terminateArgonWorker()
  const thread = await source.start().catch((reason: unknown) => {
    const message = reason instanceof Error ? reason.message : String(reason)
    throw Object.assign(new Error('argon worker: ' + message), { noWorker: true })
  })
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    return await new Promise<Uint8Array>((resolve, reject) => {
      timer = setTimeout(() => reject(bkTag(new Error('argon timeout'), 'kdf')), ms)
      thread.onmessage = ({ data }: MessageEvent<DerivationAnswer>) =>
        data.ok ? resolve(data.key) : reject(bkTag(new Error(data.err || 'argon'), 'kdf'))
      thread.onerror = () => reject(Object.assign(new Error('argon worker error'), { noWorker: true }))
      thread.postMessage({ ...derivation, id: 1, mod: source.core() })
    })
  } finally {
    clearTimeout(timer)
    thread.terminate()
  }
}
