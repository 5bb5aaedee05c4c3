/** Proofs of work, searched in slices on a thread of its own; where none can run, on this one, which has its turns between them. */
import { now, sleep } from '../../base/time.ts'
import { _argonCall, type Derivation } from './worker.ts'

const NO_WORKER_MS = 600_000
/** Tries per slice: in the worker some 0.3 s, so an unlock behind it waits no longer; on the page much shorter. */
const WORKER_SLICE = 2 ** 18
const PAGE_SLICE = 2 ** 15

let noWorkerUntil = 0

export interface Search {
  there(start: number, tries: number): Derivation
  here(start: number, tries: number): Uint8Array | undefined
}

/** Nothing once `gone`, or when 16 times the expected tries did not find it. */
export async function searchWork(bits: number, { there, here }: Search, gone = () => false): Promise<Uint8Array | undefined> {
  const limit = 2 ** (bits + 4)
  for (let at = 0; at < limit && !gone();) {
    if (now() >= noWorkerUntil) {
      try {
        const found = await _argonCall(there(at, WORKER_SLICE))
        if (found.length) return found
        at += WORKER_SLICE
        continue
      } catch {
        noWorkerUntil = now() + NO_WORKER_MS
      }
    }
    const found = here(at, PAGE_SLICE)
    if (found?.length) return found
    at += PAGE_SLICE
    await sleep(0)
  }
  return undefined
}
