/** One poll request: 18 slots for any number of contacts, filled with decoys, the same shape whatever it asks for. */
import { fetch_decoy_key, MultiFetch, piece_sel } from '../../core/index.ts'
import { POLL_SLOTS } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import type { PollBin, WindowPlan } from './plan.ts'

export interface PollRequest {
  m: MultiFetch
  /** The window plan of each window id. */
  parts: WindowPlan[]
  /** Rides the largest reply class, for a running transfer. */
  lane: boolean
  /** Selector bits for a piece, 0 for none, and the piece planned. */
  sel: number
  piece?: PollBin['piece']
}

const decoys = { account: '', key: undefined as Uint8Array | undefined }
/** Decoys depend on the account alone: ones that changed from tick to tick would give themselves away. */
export function decoyKey(): Uint8Array {
  if (!decoys.key || decoys.account !== state.myKey) {
    Object.assign(decoys, { account: state.myKey, key: fetch_decoy_key(state.account!) })
  }
  return decoys.key!
}

/** `place`: which request of the tick this is; it decides which decoys it takes. */
export function buildRequest(bin: PollBin, place: number, urgent: ReadonlySet<PeerKey>): PollRequest {
  const m = new MultiFetch()
  const parts: WindowPlan[] = []
  for (const { plan, ctrs } of bin.items) {
    try {
      m.add_many(plan.sess, plan.c.sign!, state.mySign!, ctrs, parts.length)
    } catch {
      continue // The core refuses this session: its slots become decoys, the others go on.
    }
    if (urgent.has(plan.k)) m.prioritize(parts.length)
    parts.push(plan)
  }
  m.add_decoys(decoyKey(), place * POLL_SLOTS + m.len, POLL_SLOTS - m.len)
  m.mix()
  const lane = parts.some((plan) => plan.lane)
  const request: PollRequest = { m, parts, lane, sel: bin.accepted && !lane ? piece_sel(-1, 0) : 0 }
  const { piece } = bin
  const slot = piece ? slots(m).find((i) => m.counter(i) === piece.counter && parts[m.part(i)]?.k === piece.plan.k) : undefined
  return piece && slot !== undefined ? { ...request, sel: piece_sel(slot, piece.index), piece } : request
}

export const slots = (m: MultiFetch): number[] => Array.from({ length: m.len }, (_, i) => i)
