/** One peer's ratcheting work runs one after the other: two seals must never read the same ratchet state. */
import type { PeerKey } from '../../state/types.ts'

/** The tail of each busy peer's chain, and how many hold or wait for it. An idle peer has no entry. */
const sendChain = new Map<PeerKey, { tail: Promise<void>; count: number }>()

/** Not re-entrant: work that holds the lock and asks for it again waits for ever. */
export function withSendLock<T>(key: PeerKey, fn: () => T | Promise<T>): Promise<T> {
  const chain = sendChain.get(key) ?? { tail: Promise.resolve(), count: 0 }
  sendChain.set(key, chain)
  chain.count++
  // A deleted contact's chain lives on until its last holder is done: a re-added one must not run beside it.
  const run = chain.tail.then(fn).finally(() => {
    if (--chain.count === 0) sendChain.delete(key)
  })
  // The next holder starts after this one settled either way; only the caller sees a failure.
  chain.tail = run.then(() => {}, () => {})
  return run
}

/** Someone holds or waits for the peer's lock: a batch passes it by instead of waiting behind real traffic. */
export const sendLockBusy = (key: PeerKey): boolean => sendChain.has(key)
