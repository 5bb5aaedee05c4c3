/**
 * Proves payments, one after the other, on a thread that comes with the first one and ends half a minute after the last. What
 * is cancelled ends it at once: a proof is one long step that nothing else can stop.
 */
import type { ProverAnswer, ProverError, ProverMessage } from './prover.worker.ts'

const IDLE_MS = 30_000
const PROGRESS_MS = 250
/** Of the time that loading the circuit takes, measured on several devices. */
const PROVE_PER_LOAD = 0.6

export interface Progress {
  phase: 'load' | 'prove' | 'done'
  /** From 0 to 1. Never goes back. */
  p: number
  etaMs: number
}
interface Options {
  signal?: AbortSignal
  onProgress?: (progress: Progress) => void
}

export class ProofError extends Error {
  constructor(readonly code: ProverError | 'abort', message: string) {
    super(message)
  }
}
const cancelled = () => new ProofError('abort', 'cancelled')

type Asked = { op: 'payLoad' } | { op: 'payProve'; req: Uint8Array<ArrayBuffer> }

export class Prover {
  readonly #start: () => Promise<Worker>
  #worker: Worker | undefined
  #isLoaded = false
  #last: Promise<unknown> = Promise.resolve()
  #waiting = 0
  #idle: ReturnType<typeof setTimeout> | undefined
  #isHeld = false
  #id = 0
  #closing = new AbortController()
  /** Refined by every load and proof on this device. */
  #loadMs = 4000
  #proveMs: number | undefined

  constructor(start: () => Promise<Worker>) {
    this.#start = start
  }

  /** The caller's bytes are wiped on every path. */
  async payProve(request: Uint8Array, options: Options = {}): Promise<Uint8Array> {
    const req = request.slice()
    request.fill(0)
    try {
      return (await this.#job({ op: 'payProve', req }, options)).proof!
    } finally {
      // Once the thread has them nothing is left here, and no browser fills nothing.
      if (req.length) req.fill(0)
    }
  }

  /** Loads the circuit ahead of the first payment. */
  async payWarm(): Promise<void> {
    await this.#job({ op: 'payLoad' }, {})
  }

  /** While the wallet is open the thread outlives its idle time. */
  hold(on: boolean): void {
    this.#isHeld = on
    this.#rest()
  }

  /** Expected time of the next proof. */
  eta(): number {
    return Math.round((this.#isLoaded ? 0 : this.#loadMs) + this.#proofMs)
  }

  get running(): boolean {
    return this.#worker !== undefined
  }

  close(): void {
    this.#closing.abort()
    this.#end()
  }

  get #proofMs(): number {
    return this.#proveMs ?? PROVE_PER_LOAD * this.#loadMs
  }

  #job(asked: Asked, options: Options): Promise<{ proof?: Uint8Array }> {
    this.#waiting++
    clearTimeout(this.#idle)
    const signal = AbortSignal.any([this.#closing.signal, ...(options.signal ? [options.signal] : [])])
    const done = this.#last.then(() => this.#run(asked, signal, options.onProgress)).finally(() => {
      this.#waiting--
      this.#rest()
    })
    this.#last = done.catch(() => {})
    return done
  }

  async #run(asked: Asked, signal: AbortSignal, onProgress: Options['onProgress']): Promise<{ proof?: Uint8Array }> {
    if (signal.aborted) throw cancelled()
    const id = ++this.#id
    const begun = performance.now()
    let proving = this.#isLoaded ? begun : undefined
    let p = 0
    const report = () => {
      const total = (proving === undefined ? this.#loadMs : proving - begun) + this.#proofMs
      const elapsed = performance.now() - begun
      p = Math.max(p, Math.min(0.99, elapsed / total))
      onProgress?.({ phase: proving === undefined ? 'load' : 'prove', p, etaMs: Math.max(0, Math.round(total - elapsed)) })
    }
    report()
    const timer = setInterval(report, PROGRESS_MS)
    const stop = new AbortController()
    try {
      const word = await new Promise<Extract<ProverAnswer, { ok: true } | { err: unknown }>>((resolve, reject) => {
        signal.addEventListener('abort', () => {
          this.#end()
          reject(cancelled())
        }, { signal: stop.signal })
        const fail = () => {
          this.#end()
          reject(new ProofError('internal', 'the thread that proves failed'))
        }
        this.#ready(signal).then((worker) => {
          worker.addEventListener('message', ({ data }: MessageEvent<ProverAnswer>) => {
            if (data.id !== id) return
            if (!('ev' in data)) return resolve(data)
            if (data.pm < 1000) return
            proving = performance.now()
            this.#loadMs = proving - begun
            this.#isLoaded = true
            report()
          }, { signal: stop.signal })
          worker.addEventListener('error', fail, { signal: stop.signal })
          worker.postMessage({ id, ...asked } satisfies ProverMessage, 'req' in asked ? [asked.req.buffer] : [])
        }).catch(reject)
      })
      if ('err' in word) {
        if (word.err === 'oom' || word.err === 'internal') this.#end()
        throw new ProofError(word.err, word.msg)
      }
      if (word.proof) this.#proveMs = performance.now() - (proving ?? begun)
      onProgress?.({ phase: 'done', p: 1, etaMs: 0 })
      return word
    } finally {
      clearInterval(timer)
      stop.abort()
    }
  }

  async #ready(signal: AbortSignal): Promise<Worker> {
    if (this.#worker) return this.#worker
    const worker = await this.#start()
    if (signal.aborted) {
      worker.terminate()
      throw cancelled()
    }
    return (this.#worker = worker)
  }

  #rest(): void {
    clearTimeout(this.#idle)
    if (!this.#waiting && !this.#isHeld) this.#idle = setTimeout(() => this.#end(), IDLE_MS)
  }

  #end(): void {
    this.#worker?.terminate()
    this.#worker = undefined
    this.#isLoaded = false
  }
}
