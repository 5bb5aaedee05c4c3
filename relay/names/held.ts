/** What relays of a registry keep beside it: nobody orders it, its makers sign it or work for it, and it is passed on like mail. */
import type { Homes } from '../links/homes.ts'
import type { Outbox } from '../links/outbox.ts'
import type { Share } from '../shares.ts'
import type { Store } from '../store.ts'
import type { Peers } from './peers.ts'

export interface HeldHouse {
  relayKey: Uint8Array
  store: Store
  outbox: Outbox
  homes: Homes
  peers: Peers
  /** Secret and new at each start. */
  seed: number
  /** Of everything that this relay may hold. */
  storedBytes: number
  /** Unix seconds. */
  now(): number
  chance(): number
  /** `payer`: the relay that had it, or the share of the one through which its maker brought it, sealed. */
  hasRoom(bytes: number, payer?: Uint8Array | Share): boolean
}

/**
 * What homes of a box say beside this relay, which may be one itself: whichever lost its disk a moment ago still lacks what the
 * others have.
 */
export async function askHomes(
  { homes, peers, chance }: HeldHouse, box: Uint8Array, ask: (home: Uint8Array) => Promise<Uint8Array | undefined>,
): Promise<Uint8Array[]> {
  const linked = homes.of(box).others.filter((home) => peers.isLinked(home))
  const first = Math.floor(chance() * linked.length)
  const answers = await Promise.all(Array.from({ length: Math.min(2, linked.length) }, (_, i) => ask(linked[(first + i) % linked.length]!)))
  return answers.filter((answer) => answer !== undefined)
}

/** The answer of one home of a box, for whoever asks a relay that is none. Nothing when it is one itself. */
export async function askHome(
  { homes, peers, chance }: HeldHouse, box: Uint8Array, ask: (home: Uint8Array) => Promise<Uint8Array | undefined>,
): Promise<Uint8Array | undefined> {
  const { others, isOwn } = homes.of(box)
  if (isOwn) return undefined
  const linked = others.filter((home) => peers.isLinked(home))
  const first = Math.floor(chance() * linked.length)
  for (let i = 0; i < Math.min(2, linked.length); i++) {
    const answer = await ask(linked[(first + i) % linked.length]!)
    if (answer) return answer
  }
  return undefined
}
