/**
 * The state of one pairwise session as one opaque byte string, and its two moves: sealing the next frame and opening one.
 * A move never changes the state it was given; whoever keeps the old one after a success can lose frames.
 */
import { bytesEq, gConcat, NOTHING } from '../base/bytes.ts'
import { bigEndian, bytes, encode, fixed, list, optional, Reader, record, u32, type Field, type ValueOf } from '../wire/index.ts'
import { aeadOpen, aeadSeal, NONCE_LENGTH, randomBytes, TAG_LENGTH, x25519, x25519Public } from './binding.ts'
import { blob } from './blobs.ts'
import { messageKey, nextChain, ratchetKeys } from './key-schedule.ts'
import { withSecrets, type Keep } from './secrets.ts'

/**
 * How far ahead of the last opened frame another may lie. The client looks 4,096 counters ahead after a long absence;
 * whoever knows my address and one of my contacts can make me derive so many keys, some 10 ms, for a frame of his own.
 */
const MAX_AHEAD = 4200
/** Keys of frames that were passed over and may still come, 36 bytes each. Beyond, the oldest go. */
export const MAX_SKIPPED = 2000
/** A frame still missing after so many turns of the conversation is lost, and its key only a risk. */
const MAX_TURNS = 1000

const key = fixed(32)
const SKIPPED_SIZE = 36

/** The last field: sessions from before it was there end without it. */
const peerIdentity: Field<Uint8Array | undefined> = {
  least: 0,
  write(to, value) {
    if (value) to.raw(value)
  },
  read: (from) => (from.left ? from.take(32) : undefined),
}

const layout = record({
  seed: key,
  parties: key,
  root: key,
  ownSecret: key,
  ownPublic: key,
  peerPublic: key,
  sending: optional(key),
  receiving: optional(key),
  /** Frames sealed on the present sending chain and on the one before it; frames passed on the receiving chain. */
  sent: u32,
  sentBefore: u32,
  received: u32,
  turns: u32,
  /** By receiving chain, oldest first: pairs of a frame number and its message key, rising. */
  skipped: list(record({ peerPublic: key, turn: u32, keys: bytes(MAX_SKIPPED * SKIPPED_SIZE) }), MAX_SKIPPED),
  peer: peerIdentity,
})
type State = ValueOf<typeof layout>
const { read, write } = blob('session', layout)

/** Ratchet key, length of the sender's chain before this one, number in this one. */
const header = record({ ratchetKey: key, before: bigEndian(4), number: bigEndian(4) })
/** What a frame is longer than its text. */
export const FRAME_OVERHEAD = header.least + NONCE_LENGTH + TAG_LENGTH

export interface Moved {
  data: Uint8Array
  session: Uint8Array
}

/** Never changes while the session lives. A view. */
export const seedOf = (session: Uint8Array): Uint8Array => read(session).seed

/** What stays the same while the session lives: two secrets that only these two people share, and who the other one is. Views. */
export function sharedOf(session: Uint8Array): Pick<State, 'seed' | 'parties' | 'peer'> {
  const { seed, parties, peer } = read(session)
  return { seed, parties, peer }
}

interface Start {
  seed: Uint8Array
  root: Uint8Array
  parties: Uint8Array
  peer: Uint8Array
}

const fresh = { sending: undefined, receiving: undefined, sent: 0, sentBefore: 0, received: 0, turns: 0, skipped: [] }

/** The side that begins: it can seal at once. */
export function beginSession(start: Start, peerPrekey: Uint8Array): Uint8Array {
  return withSecrets((keep) => {
    const ownSecret = keep(randomBytes(32))
    const { root, chain } = ratchetKeys(start.root, keep(x25519(ownSecret, peerPrekey)), keep)
    const ownPublic = x25519Public(ownSecret)
    return write({ ...fresh, ...start, root, ownSecret, ownPublic, peerPublic: peerPrekey, sending: chain })
  })
}

/** The side that accepts: the first frame opens the session. */
export function joinSession(start: Start, prekey: { secret: Uint8Array; publicKey: Uint8Array }, frame: Uint8Array): Moved {
  return withSecrets((keep) => {
    const { secret: ownSecret, publicKey: ownPublic } = prekey
    return openFrame({ ...fresh, ...start, ownSecret, ownPublic, peerPublic: ownPublic }, frame, NOTHING, keep)
  })
}

/**
 * `beside` is a digest of what travels with the frame inside the seal: the seal's key is older than the frame's, and whoever
 * has only that one must not be able to change it. An initial vouches for its own frame and has none.
 */
export function sealNext(session: Uint8Array, text: Uint8Array, beside: Uint8Array = NOTHING): Moved {
  return withSecrets((keep) => {
    const state = read(session)
    if (!state.sending) throw new Error('core: not a readable session')
    const head = encode(header, { ratchetKey: state.ownPublic, before: state.sentBefore, number: state.sent })
    const nonce = randomBytes(NONCE_LENGTH)
    const sealed = aeadSeal(keep(messageKey(state.sending)), nonce, text, gConcat(state.parties, head, beside))
    return {
      data: gConcat(head, nonce, sealed),
      session: write({ ...state, sending: keep(nextChain(state.sending)), sent: state.sent + 1 }),
    }
  })
}

/** Throws when the frame is not of this session, was opened before, or its key is gone; the given state stays good. */
export const openNext = (session: Uint8Array, frame: Uint8Array, beside: Uint8Array): Moved =>
  withSecrets((keep) => openFrame(read(session), frame, beside, keep))

export const withoutSkipped = (session: Uint8Array): Uint8Array => write({ ...read(session), skipped: [] })

function openFrame(before: State, frame: Uint8Array, beside: Uint8Array, keep: Keep): Moved {
  if (frame.length < FRAME_OVERHEAD) throw new Error('core: not a frame')
  const head = frame.subarray(0, header.least)
  const { ratchetKey, before: chainLength, number } = header.read(new Reader(head))
  const openWith = (frameKey: Uint8Array) => {
    const nonce = frame.subarray(header.least, header.least + NONCE_LENGTH)
    return aeadOpen(frameKey, nonce, frame.subarray(header.least + NONCE_LENGTH), gConcat(before.parties, head, beside))
  }

  const late = before.skipped.find(({ peerPublic }) => bytesEq(peerPublic, ratchetKey))
  const at = late ? placeOf(late.keys, number) : -1
  if (late && at >= 0) {
    const data = openWith(late.keys.subarray(at + 4, at + SKIPPED_SIZE))
    const skipped = before.skipped.map((chain) => (chain === late ? withoutKey(chain, at, keep) : chain))
    return { data, session: write({ ...before, skipped: bounded(skipped, before.turns) }) }
  }

  const isPresent = before.receiving !== undefined && bytesEq(ratchetKey, before.peerPublic)
  // Of an earlier chain only the skipped frames can still open: no need to try this as a new one.
  if (late && !isPresent) throw new Error('core: frame opened before')
  const turned = isPresent ? before : follow(before, ratchetKey, keep)
  if (number < turned.received) throw new Error('core: frame opened before')
  if (number > turned.received + MAX_AHEAD) throw new Error('core: frame too far ahead')
  // Anybody may have made this frame: until it has opened, nothing is derived but the way to its own key.
  let chain = turned.receiving!
  for (let i = turned.received; i < number; i++) chain = keep(nextChain(chain))
  const data = openWith(keep(messageKey(chain)))

  const earlier = isPresent ? before.skipped : passOver(before, Math.min(chainLength, before.received + MAX_AHEAD), keep)
  const skipped = bounded(passOver({ ...turned, skipped: earlier }, number, keep), turned.turns)
  const opened = { ...turned, receiving: keep(nextChain(chain)), received: number + 1, skipped }
  return { data, session: write(isPresent ? opened : answer(opened, keep)) }
}

/** A new ratchet key of the peer begins a new receiving chain… */
function follow(state: State, peerPublic: Uint8Array, keep: Keep): State {
  const { root, chain } = ratchetKeys(state.root, keep(x25519(state.ownSecret, peerPublic)), keep)
  return { ...state, root, receiving: chain, peerPublic, received: 0, turns: state.turns + 1 }
}

/** …and with a new key of our own a new sending chain. */
function answer(state: State, keep: Keep): State {
  const ownSecret = keep(randomBytes(32))
  const { root, chain } = ratchetKeys(state.root, keep(x25519(ownSecret, state.peerPublic)), keep)
  return { ...state, root, sending: chain, ownSecret, ownPublic: x25519Public(ownSecret), sent: 0, sentBefore: state.sent }
}

type Skipped = State['skipped'][number]

/** The skipped keys, with those of the frames on the receiving chain before `number`: they may come later. */
function passOver({ receiving, received, peerPublic, turns, skipped }: State, number: number, keep: Keep): Skipped[] {
  if (!receiving || number <= received) return skipped
  const keys = keep(new Uint8Array((number - received) * SKIPPED_SIZE))
  const numbers = new DataView(keys.buffer)
  let chain = receiving
  for (let i = received, at = 0; i < number; i++, at += SKIPPED_SIZE) {
    numbers.setUint32(at, i)
    keys.set(keep(messageKey(chain)), at + 4)
    chain = keep(nextChain(chain))
  }
  const last = skipped.at(-1)
  if (!last || !bytesEq(last.peerPublic, peerPublic)) return [...skipped, { peerPublic, turn: turns, keys }]
  return [...skipped.slice(0, -1), { ...last, keys: keep(gConcat(last.keys, keys)) }]
}

/** Where the key of a skipped frame stands among those of its chain; -1 when it is not there. */
function placeOf(keys: Uint8Array, number: number): number {
  const numbers = new DataView(keys.buffer, keys.byteOffset, keys.length)
  for (let at = 0; at < keys.length; at += SKIPPED_SIZE) if (numbers.getUint32(at) === number) return at
  return -1
}

const withoutKey = ({ keys, ...rest }: Skipped, at: number, keep: Keep): Skipped =>
  ({ ...rest, keys: keep(gConcat(keys.subarray(0, at), keys.subarray(at + SKIPPED_SIZE))) })

/** What is worth keeping of the skipped keys, the newest first when there are too many. */
function bounded(skipped: readonly Skipped[], turns: number): Skipped[] {
  let room = MAX_SKIPPED * SKIPPED_SIZE
  const kept: Skipped[] = []
  for (const chain of [...skipped].reverse()) {
    const keys = chain.keys.subarray(Math.max(0, chain.keys.length - room))
    room -= keys.length
    if (keys.length && turns - chain.turn <= MAX_TURNS) kept.unshift({ ...chain, keys })
  }
  return kept
}
