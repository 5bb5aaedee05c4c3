/** What pages do on threads of their own is done at once here: searches for stamps, and the logs of money. Proofs are never checked. */
import { b64dec } from '../../src/base/base64.ts'
import { sleep } from '../../src/base/time.ts'
import type { Thread } from '../../src/names/stamps/threads.ts'
import { blind, search } from '../../src/registry/index.ts'
import { Copy } from '../../src/wallet/account/copy.ts'
import type { LogsKeeper } from '../../src/wallet/logs.ts'
import type { Proving } from '../../src/wallet/prover/native.ts'
import { proof } from '../../relay/names/money/proof.fixture.json'

const WORK_MS = 2000

export const pageThread: Thread = {
  async search(task, from, runs) {
    await sleep(WORK_MS)
    return { ...search(task, from, runs), ms: WORK_MS }
  },
  blind: async (name) => blind(name),
  end() {},
}
export const startThread = async (): Promise<Thread> => ({ ...pageThread })

export function startLogs(): LogsKeeper {
  const copy = new Copy()
  const ask = (_: object, name: keyof Copy | 'end' | 'then') => async (...words: never[]) => {
    const member: unknown = name === 'end' || name === 'then' ? undefined : copy[name]
    return typeof member === 'function' ? (member as (...words: never[]) => unknown).apply(copy, words) : member
  }
  return new Proxy({}, { get: ask }) as LogsKeeper
}

export const realProver = (): Proving => ({
  async payProve() {
    await sleep(WORK_MS)
    return b64dec(proof)
  },
  payWarm: async () => {}, hold() {}, eta: () => WORK_MS, close() {},
})
