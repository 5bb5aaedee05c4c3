/**
 * The page's side of the threads that derive keys and seal large records. A thread's memory only grows: after heavy work it
 * is ended, and started anew on demand.
 */
import { wipeBytes } from '../../base/bytes.ts'
import { messageOf } from '../../base/errors.ts'
import { Teller, type Piece } from '../../base/pieces.ts'
import { withTimeout } from '../../base/time.ts'
import type { DerivationAnswer, DerivationRequest } from '../../core/index.ts'

const DERIVED_MS = 30_000
const SEALED_MS = 8000
/** Nobody stands in front of a lock for a file that hangs on its way: their page computes the same. */
const START_MS = 3000
/** Longer where that costs the page hundreds of megabytes. */
const START_LARGE_MS = 15_000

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

type Answer = Extract<DerivationAnswer, { ok: true }>
type Derived = Extract<Answer, { key: unknown }>
type Sealed = Extract<Answer, { sealed: unknown }>
interface Request<A> {
  resolve(answer: A): void
  reject(error: Error): void
  timer: ReturnType<typeof setTimeout>
}

/** One thread, started by the first request and again after its end. */
class Thread<A extends Answer> {
  #requests = new Map<number, Request<A>>()
  #lastId = 0
  #worker: Promise<Worker> | undefined
  /** The same once it runs: it must be gone before anybody starts its work again. */
  #running: Worker | undefined

  constructor(private readonly answerMs: number) {}

  get idle(): boolean {
    return !this.#requests.size
  }

  /** Rejects when the work fails, or gives no answer in time. `write` makes the request for the thread that gets it. */
  call(write: (thread: Worker) => { request: Derivation; moved?: Transferable[] }): Promise<A> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#settle(id)
        // It would go on computing while the caller starts the same work: a weak phone has no memory for both.
        this.end()
        reject(new Error('argon timeout'))
      }, this.answerMs)
      this.#requests.set(id, { resolve, reject, timer })
      this.#start().then((thread) => {
        if (!this.#requests.has(id)) return
        const { request, moved = [] } = write(thread)
        thread.postMessage({ ...request, id, mod: source.core() }, moved)
      }).catch((error: Error) => {
        this.#settle(id)
        reject(error)
      })
    })
  }

  /** Gives the thread's memory back. What it had not answered is computed by its callers. */
  end(why = 'worker recycled'): void {
    this.#running?.terminate()
    this.#worker = this.#running = undefined
    for (const [id, request] of [...this.#requests]) {
      this.#settle(id)
      request.reject(new Error(why))
    }
  }

  #start(): Promise<Worker> {
    if (this.#worker) return this.#worker
    const arriving = source.start().then((thread) => {
      thread.onmessage = ({ data }: MessageEvent<DerivationAnswer>) => {
        const request = this.#requests.get(data.id)
        if (!request) return
        this.#settle(data.id)
        if (data.ok) request.resolve(data as A)
        else request.reject(new Error(data.err || 'argon'))
      }
      thread.onerror = () => this.end('argon worker error')
      if (this.#worker === starting) this.#running = thread
      else thread.terminate()
      return thread
    })
    // Once that is over, it says no at once to everybody, until the thread is there after all.
    const starting = this.#worker = withTimeout(arriving, START_MS, 'thread')
    starting.catch(() => {})
    const settle = (worker?: Promise<Worker>) => () => {
      if (this.#worker === starting) this.#worker = worker
    }
    arriving.then(settle(arriving), settle())
    return starting
  }

  #settle(id: number): void {
    clearTimeout(this.#requests.get(id)?.timer)
    this.#requests.delete(id)
  }
}

const shared = new Thread<Derived>(DERIVED_MS)
export const _terminateArgonWorker = (): void => shared.end()
/** One derivation on the shared thread. */
export const _argonCall = async (derivation: Derivation): Promise<Uint8Array> => (await shared.call(() => ({ request: derivation }))).key

const sealing = new Thread<Sealed>(SEALED_MS)
/** What each thread was told of the record: one started anew knows nothing. */
const tellers = new WeakMap<Worker, Teller>()

/** On a thread that lives as long as the page, and keeps what the next record has in common with this one. */
export async function sealElsewhere(key: Uint8Array, record: readonly Piece[]): Promise<Blob> {
  // A copy: a lock may wipe the key before the thread runs, and zeros would seal the record.
  const own = key.slice()
  try {
    const { sealed } = await sealing.call((thread) => {
      const teller = tellers.get(thread) ?? new Teller()
      tellers.set(thread, teller)
      const text = teller.tell(record)
      return { request: { op: 'seal', key: own, text }, moved: [own.buffer, text.fresh.buffer] }
    })
    return sealed
  } catch (error) {
    // Nobody knows what it has heard: the next record is told whole, to another.
    sealing.end()
    throw error
  } finally {
    // Still here only where no thread took it.
    wipeBytes(own)
  }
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
  if (shared.idle) shared.end()
  const starting = source.start()
  const thread = await withTimeout(starting, START_LARGE_MS, 'thread').catch((reason: unknown) => {
    starting.then((late) => late.terminate(), () => {})
    const message = messageOf(reason)
    throw Object.assign(new Error('argon worker: ' + message), { noWorker: true })
  })
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    return await new Promise<Uint8Array>((resolve, reject) => {
      timer = setTimeout(() => reject(bkTag(new Error('argon timeout'), 'kdf')), ms)
      thread.onmessage = ({ data }: MessageEvent<DerivationAnswer>) =>
        data.ok ? resolve((data as Derived).key) : reject(bkTag(new Error(data.err || 'argon'), 'kdf'))
      thread.onerror = () => reject(Object.assign(new Error('argon worker error'), { noWorker: true }))
      thread.postMessage({ ...derivation, id: 1, mod: source.core() })
    })
  } finally {
    clearTimeout(timer)
    thread.terminate()
  }
}
