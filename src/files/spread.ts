/**
 * The pieces of a blob that lies in a channel's row. A few relays share it, so that none serves the whole, and one that is slow,
 * busy or has lost a piece holds nobody up. Whoever asks checks each piece, so any relay may give it.
 */
import { now, sleep } from '../base/time.ts'
import { orderedRelays, type RelayEntry } from '../net/index.ts'

const SHARED_BY = 3
/** Pieces under way at once. The chat uses the same connections. */
const FLYING = 3
/** A piece that takes so long is asked of one more relay. */
const STUCK_MS = 4000
/** So long relays that are out of reach, or busy, may come back. */
const STALL_MS = 10_000
const RETRY_MS = 1000
/** Whoever lacked so many pieces that others had is asked last, and so is one that was stuck. */
const WEAK = 2
const REMEMBERED = 256

/** Nobody who answered has it; it is not what its owner made; or it may work another time. */
export type Missing = 'missing' | 'damaged' | 'later'

export interface Pieces {
  /** Of the blob. Another attempt asks the same relays, so that no more of them learn who wants it. */
  name: string
  count: number
  ask(relay: RelayEntry, at: number): Promise<Uint8Array | Missing>
  /** In any order. A word back ends it all. */
  take(at: number, piece: Uint8Array): Promise<Missing | undefined> | Missing | undefined
  goesOn?: () => boolean
}

/** Undefined once all were taken. */
export async function fetchPieces({ name, count, ask, take, goesOn = () => true }: Pieces): Promise<Missing | undefined> {
  const weak = new Map<RelayEntry, number>()
  let next = 0
  let why: Missing | undefined
  const line = async (): Promise<void> => {
    while (next < count && !why) {
      const at = next++
      const piece = await pieceAt(at)
      const trouble = typeof piece === 'string' ? piece : await take(at, piece)
      why ??= trouble
    }
  }
  await Promise.all(Array.from({ length: FLYING }, line))
  if (!why) homes.delete(name)
  return why

  async function pieceAt(at: number): Promise<Uint8Array | Missing> {
    for (const since = now(); !why && goesOn(); await sleep(RETRY_MS)) {
      const answer = await firstOf(inTurn(name, at, weak), (relay) => ask(relay, at), weak)
      if (answer instanceof Uint8Array) return answer
      if (answer.size && !answer.has('later')) return answer.has('damaged') ? 'damaged' : 'missing'
      if (now() - since > STALL_MS) break
    }
    return 'later'
  }
}

/** By address: a connection may be replaced in between. */
const homes = new Map<string, Set<string>>()

function inTurn(name: string, at: number, weak: ReadonlyMap<RelayEntry, number>): RelayEntry[] {
  const ready = orderedRelays().filter((relay) => relay.anonCh.ready())
  const home = homes.get(name) ?? new Set()
  homes.set(name, home)
  if (homes.size > REMEMBERED) homes.delete(homes.keys().next().value!)
  const others = ready.filter(({ url }) => !home.has(url))
  while (home.size < SHARED_BY && others.length) home.add(others.splice(Math.floor(Math.random() * others.length), 1)[0]!.url)
  const sharing = ready.filter(({ url }) => home.has(url))
  const first = sharing.length ? at % sharing.length : 0
  const isWeak = (relay: RelayEntry): number => Number((weak.get(relay) ?? 0) >= WEAK)
  return [...sharing.slice(first), ...sharing.slice(0, first), ...others].sort((a, b) => isWeak(a) - isWeak(b))
}

/** One after the other, and the next one also when an answer takes too long. Without a piece: all that was said. */
function firstOf(
  relays: readonly RelayEntry[], ask: (relay: RelayEntry) => Promise<Uint8Array | Missing>, weak: Map<RelayEntry, number>,
): Promise<Uint8Array | Set<Missing>> {
  const said = new Map<RelayEntry, Missing>()
  return new Promise((resolve) => {
    let [next, open, done] = [0, 0, false]
    let stuck: ReturnType<typeof setTimeout> | undefined
    const settle = (answer: Uint8Array | Set<Missing>): void => {
      done = true
      clearTimeout(stuck)
      resolve(answer)
    }
    const go = (): void => {
      clearTimeout(stuck)
      const relay = relays[next++]
      if (!relay) return void (open || settle(new Set(said.values())))
      open++
      stuck = setTimeout(() => {
        weak.set(relay, WEAK)
        go()
      }, STUCK_MS)
      void ask(relay).catch((): Missing => 'later').then((answer) => {
        open--
        if (done) return
        if (typeof answer === 'string') {
          said.set(relay, answer)
          return go()
        }
        for (const [other, why] of said) if (why === 'missing') weak.set(other, (weak.get(other) ?? 0) + 1)
        settle(answer)
      })
    }
    go()
  })
}
