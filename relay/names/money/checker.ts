/**
 * Asks a thread of its own whether proofs of payments hold. The thread comes with the first one and goes when none came for a
 * while: it takes some 190 MB.
 */
import { Worker } from 'node:worker_threads'
import { PAYMENT_KEY } from './key.ts'
import { libraryFile } from './library.ts'
import { isWellFormed } from './proofs.ts'

const START_MS = 60_000
/** A check takes 0.1 s, the first one 3 s; machines may be busy. */
const CHECK_MS = 30_000
const IDLE_MS = 10 * 60_000

class Checker {
  #thread: Promise<Worker> | undefined
  #last: Promise<unknown> = Promise.resolve()
  #idle: NodeJS.Timeout | undefined

  /** `input`: the seven public numbers in their order. One at a time. */
  check(proof: Uint8Array, input: readonly bigint[]): Promise<boolean> {
    if (!isWellFormed(proof)) return Promise.resolve(false)
    const turn = this.#last.then(async () => {
      // What breaks a thread may be the thread's own trouble: only a second one's word counts.
      for (let tries = 0; tries < 2; tries++) {
        try {
          return await this.#ask(proof, input)
        } catch {
          await this.#end()
        }
      }
      return false
    })
    this.#last = turn
    return turn
  }

  async #ask(proof: Uint8Array, input: readonly bigint[]): Promise<boolean> {
    clearTimeout(this.#idle)
    const thread = await (this.#thread ??= begin())
    const answer = within(thread, CHECK_MS)
    thread.postMessage({ proof, input: input.map(String) })
    const { holds } = (await answer) as { holds: boolean }
    this.#idle = setTimeout(() => void this.#end(), IDLE_MS).unref()
    return holds
  }

  async #end(): Promise<void> {
    clearTimeout(this.#idle)
    const thread = this.#thread
    this.#thread = undefined
    await thread?.then((running) => running.terminate(), () => {})
  }
}

/** One for all relays of a process. */
export const checker = new Checker()

async function begin(): Promise<Worker> {
  const thread = new Worker(new URL('checker.worker.mjs', import.meta.url), {
    workerData: { library: libraryFile(), key: PAYMENT_KEY }, execArgv: [], stderr: true,
  })
  thread.unref()
  // One that breaks while nobody waits for its word would take the relay along.
  thread.on('error', () => {})
  try {
    await within(thread, START_MS)
  } catch (error) {
    await thread.terminate()
    throw error
  }
  return thread
}

/** The thread's next word. */
const within = (thread: Worker, ms: number): Promise<unknown> =>
  new Promise((resolve, reject) => {
    const end = (settle: () => void) => {
      clearTimeout(timer)
      thread.off('message', heard).off('error', failed).off('exit', failed)
      settle()
    }
    const heard = (word: unknown) => end(() => resolve(word))
    const failed = (why: unknown) => end(() => reject(why instanceof Error ? why : new Error('the thread that checks proofs ended')))
    const timer = setTimeout(() => failed(new Error('a proof took too long to check')), ms)
    thread.once('message', heard).once('error', failed).once('exit', failed)
  })
