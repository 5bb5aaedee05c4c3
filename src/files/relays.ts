/** Which relays carry files now, and at what pace. All files of this client share it. */
import { now, since, sleep, withTimeout } from '../base/time.ts'
import { m2Live } from '../messaging/index.ts'
import { relayOffers, turnOfFile, type RelayEntry } from '../net/index.ts'
import { CAPABILITY } from '../wire/index.ts'

/** Requests in flight each way. */
export const F2_FLY = 4
export const F2_GAP_MS = 84
const F2_RPC_MS = 20_000
/** Between two pieces of one file. */
const PAUSE_MS = 1500

export const fileRelays = (): RelayEntry[] => m2Live().filter((relay) => relayOffers(relay, CAPABILITY.readByPlace))

let asking = 0
let askedAt = 0
/** A piece is under way, or was a moment ago. */
export const carried = (): boolean => asking > 0 || since(askedAt) < PAUSE_MS

export async function ask(relay: RelayEntry, request: Uint8Array, label: string): Promise<Uint8Array> {
  asking++
  try {
    await turnOfFile(relay)
    return await withTimeout(relay.anonCh.rpc(request), F2_RPC_MS, label)
  } finally {
    asking--
    askedAt = now()
  }
}

/** So many at once; the others wait in the order they came. */
export class Places {
  #free: number
  #waiting: (() => void)[] = []

  constructor(count: number) {
    this.#free = count
  }

  async with<T>(work: () => Promise<T>): Promise<T> {
    if (this.#free > 0) this.#free--
    else await new Promise<void>((resolve) => this.#waiting.push(resolve))
    try {
      return await work()
    } finally {
      const next = this.#waiting.shift()
      if (next) next()
      else this.#free++
    }
  }

  get full(): boolean {
    return this.#free === 0
  }
}

let nextSlot = 0
/** Pieces leave one after another, at most twelve a second, also after the clock on the wall was set back. */
export async function paced(): Promise<void> {
  const at = performance.now()
  const slot = Math.max(at, nextSlot)
  nextSlot = slot + F2_GAP_MS
  if (slot > at) await sleep(slot - at)
}
