/**
 * Frames too big for a reply's class come in pieces of an ordinary reply, one piece per request over several ticks. Only
 * for relays and builds of the older delivery; the newer one asks for big frames among the strangers' requests.
 */
import { gConcat } from '../../base/bytes.ts'
import { now, span } from '../../base/time.ts'
import type { EnvelopeList } from '../../core/index.ts'
import { PIECE_ASM_MAX, PIECE_MISS_MAX, PIECE_STALE_MS, POLL_SLOTS } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { stranger } from '../peers.ts'
import { pollStats } from './counts.ts'
import type { PollBin, WindowPlan } from './plan.ts'

interface PieceAssembly {
  k: PeerKey
  n: number
  sd: Hex | null
  /** Head of the envelope's content id, the same on every relay; empty until the first piece. */
  tag: string
  cnt: number
  have: Map<number, Uint8Array>
  ts: number
  /** Answers to a planned request that brought no piece since the last one. */
  miss: number
}
const pieceAsm = new Map<string, PieceAssembly>()

/** Frames rebuilt lately: a late piece of one starts nothing. */
const pieceDone = new Map<string, number>()
const DONE_MAX = 512
const DONE_MS = 60_000

/** For whoever looks inside. */
export const piecesWaiting = () => [...pieceAsm.values()].map(({ k, n, cnt, have, miss, ts }) => ({ k: k.slice(0, 8), n, cnt, have: [...have.keys()], miss, age: now() - ts }))

export const pieceKey = (k: PeerKey, sd: Hex | null, n: number): string => `${k}:${sd}:${n}`
export const assembling = (plan: WindowPlan, n: number): boolean => pieceAsm.has(pieceKey(plan.k, plan.sd, n))

export function prunePieces(): void {
  for (const [key, { k, n, ts }] of pieceAsm) {
    const settled = n < (state.recvCursor[k] ?? 0) || state.recvDone[k]?.includes(n)
    if (stranger(k) || settled || now() - ts > span(PIECE_STALE_MS)) pieceAsm.delete(key)
  }
}

/** The assembly of the plan's counter, opened when it may be. */
export function pieceOf(plan: WindowPlan, n: number): PieceAssembly | undefined {
  const key = pieceKey(plan.k, plan.sd, n)
  const done = pieceDone.get(key)
  if ((done !== undefined && now() - done < DONE_MS) || n < (state.recvCursor[plan.k] ?? 0)) return undefined
  const open = pieceAsm.get(key)
  if (open || pieceAsm.size >= PIECE_ASM_MAX) return open
  const fresh = { k: plan.k, n, sd: plan.sd, tag: '', cnt: 0, have: new Map(), ts: now(), miss: 0 }
  pieceAsm.set(key, fresh)
  return fresh
}

/**
 * Places piece requests into this tick's requests, the oldest assembly first. Windows keep room: a contact whose small
 * frame waits under its big ones must come through.
 */
export function planPieces(plans: readonly WindowPlan[], bins: readonly PollBin[], tick: number, urgent: ReadonlySet<PeerKey>): void {
  const even = tick % 2 === 0
  const free = bins.filter((bin) => bin.accepted
    && !bin.items.some(({ plan }) => plan.lane || (even && urgent.has(plan.k))))
  const wanted: { key: string; index: number; plan: WindowPlan; counter: number }[] = []
  for (const [key, asm] of [...pieceAsm].sort(([, a], [, b]) => a.ts - b.ts)) {
    const plan = plans.find((other) => other.k === asm.k)
    if (!plan) continue
    if (plan.sd !== asm.sd || plan.lane) {
      pieceAsm.delete(key)
      continue
    }
    plan.pending = true
    // A held frame has at least two pieces.
    for (let index = 0; index < (asm.cnt || 2); index++) {
      if (!asm.have.has(index)) wanted.push({ key, index, plan, counter: asm.n })
    }
  }
  if (!free.length) return
  const few = wanted.length <= 2 * free.length
  const places = few ? free.length : free.length > 1 ? free.length - 1 : even ? 0 : 1
  wanted.slice(0, places).forEach((piece, i) => {
    const bin = free[i]!
    if (bin.used >= POLL_SLOTS) {
      const largest = bin.items.reduce((a, b) => (b.ctrs.length > a.ctrs.length ? b : a))
      largest.ctrs.pop()
      bin.used--
      if (!largest.ctrs.length) bin.items.splice(bin.items.indexOf(largest), 1)
    }
    bin.items.push({ plan: piece.plan, ctrs: [piece.counter] })
    bin.used++
    bin.piece = piece
    pollStats.pieceReq++
  })
}

/** Takes the reply's piece. Gives the whole frame once every piece is there; the caller binds it to what was asked. */
export function pieceIn(plan: WindowPlan, n: number, reply: EnvelopeList): Uint8Array | undefined {
  const asm = stranger(plan.k) ? undefined : pieceOf(plan, n)
  if (!asm) return undefined
  if (asm.tag !== reply.piece_tag || asm.cnt !== reply.piece_n) {
    // Another envelope lies at this counter.
    Object.assign(asm, { tag: reply.piece_tag, cnt: reply.piece_n, have: new Map() })
  }
  asm.have.set(reply.piece_idx, reply.piece_bytes)
  asm.miss = 0
  pollStats.piece++
  asm.ts = now()
  plan.pending = true
  const pieces = Array.from({ length: asm.cnt }, (_, index) => asm.have.get(index))
  if (!pieces.every((piece) => piece !== undefined)) return undefined
  const key = pieceKey(asm.k, asm.sd, asm.n)
  pieceAsm.delete(key)
  pollStats.rebuilt++
  pieceDone.set(key, now())
  if (pieceDone.size > DONE_MAX) pieceDone.delete(pieceDone.keys().next().value!)
  return gConcat(...pieces)
}

/** The planned piece did not come: after some such answers the frame is gone from the relays. */
export function pieceMissed(key: string): void {
  const asm = pieceAsm.get(key)
  if (asm && ++asm.miss >= PIECE_MISS_MAX) pieceAsm.delete(key)
}
