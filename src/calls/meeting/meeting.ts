/** What one side knows of the search for a relay where both meet. */
import type { RelayChannel, RelayEntry } from '../../net/index.ts'
import type { Hex } from '../../state/types.ts'
import type { EndReason } from '../record.ts'

/** Relays have short names here: the first 8 bytes of their key. */
export type RelayId = Hex

export interface Plan {
  /** What both can use, best first: the same list on both sides. */
  _ladIds: RelayId[]
  /** Where they share no live relay: each stays with its own, and the two relays pass the sound on. */
  _bridge: { home: RelayId; peer: RelayId } | null
  /** `legacy`: the other side named no relays. */
  _rdv: 'ladder' | 'legacy'
}

/** One relay that a call tries. */
export interface Rung {
  readonly k: string
  readonly id: RelayId
  /** The same on both sides, so that both choose the same one. */
  readonly rank: number
  relay: RelayEntry | null
  /** What the slot rides: a channel that stands already, or one of the call's own. */
  base: RelayChannel | null
  on: boolean
  /** Out for the rest of the call. */
  dead: boolean
  readonly req: Uint8Array | null
  seen: boolean
  /** The socket generation on which the relay gave us our slot. */
  okGen: number | null
  /** The one on which it said that the peer left: it may have dropped us, too. */
  probe: number | null
  sent: boolean
  busy: boolean
  /** Since when its relay owes an answer. */
  askedAt: number
  route: ((push: Uint8Array) => void) | null
}

type Timer = ReturnType<typeof setTimeout>

/** When to look again, what was chosen but may still change, how long a lost peer is waited for, and when sound came last. */
interface Watch {
  tick?: Timer | undefined
  confirm?: Timer | undefined
  grace?: Timer | undefined
  rxSeen: number
  rxAt: number
  stallAt: number
}

export interface Meeting extends Plan {
  readonly _req: Uint8Array
  readonly _rungs: Rung[]
  /** Where the peer is present now. */
  readonly _ppSet: Set<string>
  _winRelay: string | null
  _winSize: number
  _winMax: number
  _winExpandAt: number
  /** Until when the first slot must be ours. */
  attachDeadline: number
  /** What rungs tell of themselves. */
  readonly up: {
    callPresent(x: Rung): void
    callLoseWinner(): void
    callKick(): void
    /** A sealed frame came in on the chosen relay. */
    heard(seq: number, frame: Uint8Array): void
    /** At every look: sound that the platform put to sleep is woken. */
    looked(): void
    end(reason: EndReason): void
  }
  /** The caller, who opens the place. The other side is refused until then. */
  readonly creator: boolean
  /** Both were on one relay already. */
  met: boolean
  over: boolean
  readonly watch: Watch
}
