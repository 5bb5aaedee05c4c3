/**
 * What a client knows to be true of the first registry: one verified block, the pin. It begins with the network's first file, moves
 * forward over blocks that the network's signer stands behind, and to a new network only where that signer has announced it.
 */
import { bytesEq, gConcat } from '../../../base/bytes.ts'
import { ed25519Verify, sha256 } from '../../../core/index.ts'
import { blockId, chainId, digest, emptyRoot, NET, NO_LEAVES, Refusal, sealStatement, T0, WRONG_S } from '../../../registry/index.ts'
import { decode, encode } from '../../../wire/index.ts'
import { BLOCK, header, type Header, type Work } from '../../../wire/names/index.ts'
import {
  ask, block, facts, genesis, reset, resetAnswer, resetQuestion, rules, signaturesAnswer, signaturesQuestion, walk, whole, type Facts, type Rules,
} from './layouts.ts'
import { directoryRoot } from './relays.ts'

const NONE = new Uint8Array(32)
const WEEK_S = 604_800
/** A day's first block serves for that day, and until the next one's is known. */
const USABLE_S = 2 * 86_400

export interface Pin {
  block: Header
  id: Uint8Array
  facts: Facts
}

export const weekAt = (time: number): number => Math.floor((time - T0) / WEEK_S)
export const factsHash = (value: Facts): Uint8Array => digest('first/facts', encode(facts, value))
export const rulesHash = (bytes: Uint8Array): Uint8Array => digest('first/rules', bytes)

export const savePin = ({ block: own, facts }: Pin): Uint8Array => encode(block, { header: encode(header, own), facts })

/** Of one's own store, or of a step: nothing is checked but that the two halves belong together. */
export function readPin(bytes: Uint8Array): Pin {
  const { header: head, facts } = whole(block, bytes.slice(), 'pin')
  const own = whole(header, head, 'pin')
  if (own.net !== NET || !bytesEq(own.rest, factsHash(facts))) throw new Refusal('pin', 'Malformed')
  return { block: own, id: blockId(own), facts }
}

export function genesisPin(file: Uint8Array): Pin {
  const { net, slot, height, signer, resets, difficulty, rules: terms, relays } = whole(genesis, file, 'genesis')
  if (net !== NET) throw new Refusal('genesis', 'Network')
  const log = { size: 0, root: NO_LEAVES }
  const facts: Facts = {
    signer: signer.slice(), resets, anchor: NONE, difficulty, surge: 0, live: 0, relays: relays.length, notes: log, spent: log, coins: log, converted: log,
  }
  const own: Header = {
    version: undefined, net, flags: BLOCK.line, week: weekAt(slot), height, number: 0, slot, parentSlot: 0, chain: chainId(file), parent: NONE,
    table: directoryRoot(relays), nextTable: NONE, book: NONE, namesRoot: emptyRoot(), names: 0, rest: factsHash(facts),
    params: rulesHash(encode(rules, terms)), entries: NONE, notesRoot: log.root, notesSize: 0, encRoot: NONE, nullifiersRoot: log.root, room: undefined,
  }
  return { block: own, id: blockId(own), facts }
}

/** All of a step but its signature. */
export function stepFrom({ block: from, facts }: Pin, step: Uint8Array, now: number): Pin {
  const next = readPin(step)
  const { block: to } = next
  if (!bytesEq(to.chain, from.chain) || !bytesEq(next.facts.signer, facts.signer)) throw new Refusal('step', 'Chain')
  if (to.height <= from.height || to.slot <= from.slot) throw new Refusal('step', 'Height')
  if (to.slot > now + WRONG_S) throw new Refusal('step', 'Future')
  return next
}

/** One signer is all there is, so the sample is always the first. */
export const sampleOf = ({ id }: Pin): Uint8Array => ask(signaturesQuestion, { block: id, places: [0] })

export function finishStep(next: Pin, sample: Uint8Array): Pin {
  const { signatures: [signature] } = whole(signaturesAnswer, sample, 'step')
  if (!signature || !ed25519Verify(next.facts.signer, signature, sealStatement(next.id))) throw new Refusal('step', 'Signature')
  return next
}

/** Over the steps that a release brings along, oldest first. */
export function walkFrom(file: Uint8Array, walks: Uint8Array, now: number): Pin {
  let pin = genesisPin(file)
  for (let left = walks; left.length;) {
    const { net, genesis: of, start, steps } = decode(walk, left)
    if (net !== NET || !bytesEq(of, sha256(file)) || !bytesEq(start, pin.id)) throw new Refusal('walk', 'Start')
    for (const { step, signatures } of steps) {
      const next = stepFrom(pin, step, now)
      const isSigned = signatures.length === 1 && ed25519Verify(next.facts.signer, signatures[0]!, sealStatement(next.id))
      if (!isSigned) throw new Refusal('walk', 'Signature')
      pin = next
    }
    left = left.subarray(encode(walk, { magic: undefined, version: undefined, net, genesis: of, start, steps }).length)
  }
  return pin
}

export const isUsable = ({ block: { slot } }: Pin, now: number): boolean => now - slot < USABLE_S && slot <= now + WRONG_S

export function readRules({ block: { params } }: Pin, bytes: Uint8Array): Rules {
  if (!bytesEq(rulesHash(bytes), params)) throw new Refusal('rules', 'Digest')
  return whole(rules, bytes, 'rules')
}

// ── Work ─────────────────────────────────────────────────────────────────────────────────────────────────────────

/** A week's first block is its anchor, while its own header still says zeros. */
export const anchorOf = ({ id, facts: { anchor } }: Pin): Uint8Array => (bytesEq(anchor, NONE) ? id : anchor)

const rushed = (difficulty: number, { surge }: Facts): number => Math.max(1, difficulty) * 2 ** Math.min(surge, 8)
export const ticketWork = ({ facts }: Pin, { ticket }: Rules): Work => ({ ...ticket, difficulty: rushed(facts.difficulty, facts) })
export const renewalWork = ({ facts }: Pin, { ticket, renewal }: Rules): Work => ({ ...ticket, difficulty: rushed(renewal, facts) })

// ── A new beginning ──────────────────────────────────────────────────────────────────────────────────────────────

export const askReset = ({ facts: { resets } }: Pin): Uint8Array => ask(resetQuestion, { resets })
export const resetStatement = (value: Uint8Array): Uint8Array => digest('first/reset', value)

export interface Announced {
  resets: number
  notBefore: number
  genesis: Uint8Array
}

/** What an answer states, unverified. */
export function readReset(answer: Uint8Array): Announced | undefined {
  const { reset: told } = whole(resetAnswer, answer, 'reset')
  return told.kind === 'Reset' ? { ...told.reset, genesis: told.reset.genesis.slice() } : undefined
}

/**
 * The first block of the network that takes this one's place, or nothing. Refuses with `Early` before its time, and with `NeedSync`
 * while the pin is not the last block of the network that ends: whoever is behind must not be led away from blocks that stand.
 */
export function applyReset(pin: Pin, answer: Uint8Array, now: number): Pin | undefined {
  const { reset: told } = whole(resetAnswer, answer, 'reset')
  if (told.kind === 'None') return undefined
  const { resets, notBefore, height, last, genesis: file } = told.reset
  if (!ed25519Verify(pin.facts.signer, told.signature, resetStatement(gConcat(pin.block.chain, encode(reset, told.reset))))) throw new Refusal('reset', 'Signature')
  if (resets <= pin.facts.resets) throw new Refusal('reset', 'Sequence')
  if (now < notBefore) throw new Refusal('reset', 'Early')
  if (pin.block.height < height) throw new Refusal('reset', 'NeedSync')
  if (!bytesEq(pin.id, last)) throw new Refusal('reset', 'Last')
  const next = genesisPin(file)
  if (next.facts.resets !== resets || next.block.height <= height) throw new Refusal('reset', 'Sequence')
  return next
}
