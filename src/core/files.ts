/**
 * Files by mail. A file is cut into chunks, each sealed into an envelope of its own; a thousand of them share a mailbox that
 * belongs to this file alone. Whoever holds the link can read; only who holds the erase secret can lay and erase:
 *
 *   file key      → the key of the chunks, and for each mailbox a reader's key with its decoys
 *   erase secret  → for each mailbox the key that lays envelopes, and the key that erases them
 */
import { bytesEq, exactly, gConcat, hex, NOTHING, u32le, u64le, readU64le } from '../base/bytes.ts'
import {
  boxOf, count, dayOf, decodeResponse, encodeRequest, envelopeId, envV2Statement, fetchStatement, fileHoldBits,
  fileMailId, fixed, list, MAX_FILE_ENVELOPE, mayLay, PLACE_SIZE, placeOf, readDigest, readEnvV2, readerTag, record,
  u16, writeEnvV2, writeFetchEntry, type RequestOf, type ValueOf,
} from '../wire/index.ts'
import {
  aeadOpen, aeadSeal, ed25519Public, ed25519Sign, ed25519Verify, hkdfSha256, NONCE_LENGTH, randomBytes, randomFraction, sha256,
  sha256Begin, sha256Finish, sha256Update,
} from './binding.ts'
import { blob } from './blobs.ts'
import { LABELS } from './labels.ts'
import { CoreObject, result, type CoreResult } from './objects.ts'

const MAX_SIZE = 2 ** 30
/** With its number, a full chunk just fills the largest envelope. */
const CHUNK_DATA = 59_700
/**
 * Sender and reader must agree on this, for open refuses a chunk whose number belongs to another
 * mailbox. A full mailbox leaves 1024 - 1000 = 24 envelopes for sealing again.
 */
const BOX_CHUNKS = 1000
/** What a relay keeps of one mailbox: its chunks, and some that were sealed again. */
const BOX_ENVELOPES = 1024
/**
 * Follows from the bounds above: 2 ** 30 bytes make 17,986 chunks, and these take 18 mailboxes.
 * With a larger MAX_SIZE or smaller chunks it must grow too, or readLink refuses the links of the
 * largest files.
 */
const MAX_BOXES = 18
/**
 * Random bytes that chunk puts after the sealed data and open cuts off again.
 */
const TAIL_SIZE = 16
const DECOYS = 16
/** Answers fill the largest class of mail. */
const PAD_TO = 60_011

export const file2_max = (): number => MAX_SIZE
export const file2_chunk_data = (): number => CHUNK_DATA
export const file2_box_chunks = (): number => BOX_CHUNKS
export function file2_chunks(size: number): number {
  if (!Number.isInteger(size) || size < 0 || size > MAX_SIZE) throw new RangeError('core: not the size of a file')
  // An empty file still has one chunk, of no bytes, so there is something to lay and to open.
  // 59,700 bytes make one chunk, 59,701 make two.
  return Math.max(1, Math.ceil(size / CHUNK_DATA))
}
/**
 * Takes a number of chunks, while boxOfChunk takes an index: 1000 chunks need 1 mailbox, chunk 999
 * lies in mailbox 0 and chunk 1000 in mailbox 1.
 */
const boxesOf = (n: number): number => Math.ceil(n / BOX_CHUNKS)
const boxOfChunk = (i: number): number => Math.floor(i / BOX_CHUNKS)

/** SHA-256, fed in pieces. */
export class File2Hash extends CoreObject {
  readonly #state = sha256Begin()

  constructor() {
    super('File2Hash')
  }
  update(data: Uint8Array): void {
    this.alive()
    sha256Update(this.#state, data)
  }
  /** Consumes the object. */
  finish(): Uint8Array {
    this.alive()
    // Has to come before the object is freed, since release zeroes the state.
    const hash = sha256Finish(this.#state)
    this.free()
    return hash
  }
  protected release(): void {
    this.#state.fill(0)
  }
}

// ── Keys ─────────────────────────────────────────────────────────────────────────────────────────────────────────

const derived = (secret: Uint8Array, label: Uint8Array, b: number, length = 32): Uint8Array =>
  hkdfSha256(secret, NOTHING, [label, u32le(b)], length)

/**
 * One key serves the whole file, so the 0 is no mailbox number. Sealings differ by their random
 * nonce and by the mailbox they are bound to.
 */
const chunkKey = (fileKey: Uint8Array): Uint8Array => derived(fileKey, LABELS.fileChunks, 0)
const readerSeed = (fileKey: Uint8Array, b: number): Uint8Array => derived(fileKey, LABELS.fileReader, b)
/**
 * Comes from the erase secret and not from the file key: a group's link holds the public halves,
 * with which its readers can check envelopes but not sign them.
 */
const depositSeed = (eraseSecret: Uint8Array, b: number): Uint8Array => derived(eraseSecret, LABELS.fileDeposit, b)

/**
 * Gives 32 bytes, the shortened hash of the erase key and then the key itself. chunk puts the
 * first half into the envelope as its ackTag, so the envelope shows a hash; the key goes out when
 * erase is called.
 */
function erasePlace(eraseSecret: Uint8Array, b: number): Uint8Array {
  const key = derived(eraseSecret, LABELS.fileErase, b, 16)
  return gConcat(sha256(key).subarray(0, 16), key)
}

/**
 * What both ends know of a file. The index in depositKeys is the number of the mailbox, and
 * eraseSecret is undefined for the reader of a group's link.
 */
interface Facts {
  fileKey: Uint8Array
  n: number
  size: number
  hash: Uint8Array
  depositKeys: Uint8Array[]
  eraseSecret: Uint8Array | undefined
}

const readerOf = ({ fileKey }: Facts, b: number): Uint8Array => readerTag(ed25519Public(readerSeed(fileKey, b)), sha256)

/**
 * Sender and reader come to the same id, as it needs the file key and the public deposit key but
 * no erase secret. It throws for a number without a mailbox, and other methods rely on that as
 * their check.
 */
function mailboxOf(facts: Facts, b: number): Uint8Array {
  const key = facts.depositKeys[b]
  if (!key) throw new RangeError(`core: no mailbox ${b}`)
  return fileMailId(readerOf(facts, b), key, sha256)
}

// ── The link ─────────────────────────────────────────────────────────────────────────────────────────────────────

const GROUP = 2
const PERSONAL = 3

/**
 * Kind at 0, n at 1, size at 5, file key at 13, hash at 45, deposit keys from 77 on, and the erase
 * secret last. readLink reads by these offsets, so both must change together.
 */
function writeLink({ fileKey, n, size, hash, depositKeys, eraseSecret }: Facts, personal: boolean): Uint8Array {
  return gConcat(
    Uint8Array.of(personal ? PERSONAL : GROUP), u32le(n), u64le(size), fileKey, hash, ...depositKeys, personal ? eraseSecret! : NOTHING,
  )
}

function readLink(link: Uint8Array): Facts {
  const personal = link[0] === PERSONAL
  const view = new DataView(link.buffer, link.byteOffset, link.length)
  // The kind decides how a length is read: 141 bytes are one mailbox in a personal link, (141 - 77
  // - 32) / 32, but two in a group's link.
  const boxes = (link.length - 77 - (personal ? 32 : 0)) / 32
  if ((!personal && link[0] !== GROUP) || !Number.isInteger(boxes) || boxes < 1 || boxes > MAX_BOXES) throw new Error('core: not a link to a file')
  // At least one mailbox means at least 109 bytes, so these reads stay within the link.
  const [n, size] = [view.getUint32(1, true), readU64le(link, 5)]
  // The size alone fixes both other numbers. file2_chunks also throws here for a size above the
  // maximum.
  if (file2_chunks(size) !== n || boxesOf(n) !== boxes) throw new Error('core: the link contradicts itself')
  // Copies, because release later zeroes the keys and must not reach into the caller's link.
  const part = (at: number): Uint8Array => link.slice(at, at + 32)
  return {
    n, size, fileKey: part(13), hash: part(45), depositKeys: Array.from({ length: boxes }, (_, b) => part(77 + b * 32)),
    eraseSecret: personal ? part(77 + boxes * 32) : undefined,
  }
}

/** The same for a group's link and for the sender: the erase secret is not in it. */
const fidOf = (facts: Facts): string => hex(sha256(LABELS.fileId, writeLink(facts, false)).subarray(0, 16))

// ── Reading a mailbox ────────────────────────────────────────────────────────────────────────────────────────────

export interface File2Answer extends CoreResult {
  /**
   * Whether the reading got beyond the place it was asked to start after.
   */
  readonly served: boolean
  readonly more: boolean
  readonly len: number
  readonly surge: number
  /**
   * Speaks of envelopes: true as well for an answer that lists places only, however many there
   * are.
   */
  readonly is_empty: boolean
  readonly keepD: number
  /**
   * Where the reading got to. It may lie beyond the last place in this answer.
   */
  next(): Uint8Array
  places(): Uint8Array
  /**
   * Undefined past the last envelope, and so for any index when places alone were asked for.
   */
  raw(i: number): Uint8Array | undefined
}

/**
 * Mode 1 brings the envelopes themselves; #read refuses other numbers.
 */
const LIST_ONLY = 2

/** One file as somebody reads it: keeps the proofs of the relay and mailbox asked last, which cost a signature each. */
class Reading {
  #last: { name: string; entries: Uint8Array } = { name: '', entries: NOTHING }

  constructor(private readonly facts: Facts) {}

  #entries(b: number, relay: Uint8Array): Uint8Array {
    // The signatures cover both the mailbox id and the relay's key, so proofs may be used again
    // only where both are the same.
    const name = `${b} ${hex(exactly(relay, 32, 'relay key'))}`
    if (this.#last.name === name) return this.#last.entries
    const mailbox = mailboxOf(this.facts, b)
    // Consumes the seed: it is zeroed once the statement is signed.
    const entry = (seed: Uint8Array, id: Uint8Array): Uint8Array => {
      const key = ed25519Public(seed)
      const signature = ed25519Sign(seed, key, fetchStatement(id, relay))
      seed.fill(0)
      return writeFetchEntry({ id, key, signature })
    }
    // The same for every reader, and in the same place: two readers look like one that asks twice.
    const chance = derived(this.facts.fileKey, LABELS.fileDecoys, b)
    // A decoy gets its id the way a real mailbox does, from a reader's tag and 32 bytes in the
    // place of the deposit key, and is signed with its own key, so its entry has the same form.
    const entries = Array.from({ length: DECOYS }, (_, i) => {
      const seed = derived(chance, LABELS.fileDecoys, i)
      return entry(seed.slice(), fileMailId(readerTag(ed25519Public(seed), sha256), sha256(seed), sha256))
    })
    // There are 17 places among 16 decoys, 0 to 16: a first byte of 40 gives 40 % 17 = 6, so six
    // decoys come before the real entry, and 16 puts it last.
    entries.splice(chance[0]! % (DECOYS + 1), 0, entry(readerSeed(this.facts.fileKey, b), mailbox))
    this.#last = { name, entries: gConcat(...entries) }
    return this.#last.entries
  }

  #read(b: number, relay: Uint8Array, mode: number, after: Uint8Array): Extract<RequestOf<'Mail'>['mail'], { kind: 'Read' }> {
    if (mode !== 1 && mode !== LIST_ONLY) throw new RangeError('core: no such reading')
    return {
      kind: 'Read', placesOnly: mode === LIST_ONLY, after: exactly(after, PLACE_SIZE, 'place').slice(), entries: this.#entries(b, relay),
      padTo: PAD_TO,
    }
  }

  /** Digests of what was asked lately: several relays may be asked the same at once. */
  readonly #asked = new Set<string>()

  /**
   * Notes the question under mailbox, mode, place and digest, and answer must be called with the
   * same three values to find it.
   */
  request(b: number, relay: Uint8Array, mode: number, after: Uint8Array): Uint8Array {
    const mail = this.#read(b, relay, mode, after)
    this.#asked.add(`${b} ${mode} ${hex(after)} ${hex(readDigest(mail, sha256))}`)
    // A Set runs in the order of insertion, so the first key is the oldest. Asking the same again
    // while it is noted does not make it younger. An answer to a question dropped here is refused.
    if (this.#asked.size > 256) this.#asked.delete(this.#asked.keys().next().value!)
    return encodeRequest({ kind: 'Mail', mail })
  }

  /**
   * Takes the relay's word for little: the answer must name the digest of a noted question, and
   * its envelopes and places must fit that question. The question stays noted, so a second relay's
   * answer to it is accepted too.
   */
  answer(b: number, response: Uint8Array, mode: number, after: Uint8Array): File2Answer {
    const decoded = decodeResponse(response)
    const read = decoded.kind === 'Mail' && decoded.mail.kind === 'Read' ? decoded.mail : undefined
    if (!read || !this.#asked.has(`${b} ${mode} ${hex(after)} ${hex(read.asked)}`)) throw new Error('core: not the answer to this question')
    const mailbox = mailboxOf(this.facts, b)
    const envelopes = read.envelopes.map((envelope) => envelope.slice())
    // With envelopes at hand, their places are worked out from day and id instead of being taken
    // from the relay.
    const places = mode === LIST_ONLY ? read.places.map((place) => place.slice()) : envelopes.map((bytes) => {
      const envelope = readEnvV2(bytes)
      if (!bytesEq(boxOf(envelope.envelope), mailbox)) throw new Error('core: an envelope of another mailbox')
      return placeOf(envelope.day, envelopeId(bytes, sha256))
    })
    const wrongKind = mode === LIST_ONLY ? envelopes.length > 0 : read.places.length > 0
    // With the starting place in front, one comparison of neighbours covers all: after 5, the
    // places 6 and 9 pass, while 6 and 6, or a first place of 5, are refused.
    const steps = [after, ...places]
    if (wrongKind || steps.some((place, i) => i > 0 && !isBefore(steps[i - 1]!, place))) throw new Error('core: places out of order')
    // Must not lie before the last place seen. If the relay says there is more, it must also lie
    // beyond the start, or the caller would ask the same question for ever.
    const next = read.next.slice()
    // A relay may have lost an envelope that it has a place for: then it names a later one.
    if (isBefore(next, steps.at(-1)!) || (read.more && !isBefore(after, next))) throw new Error('core: a reading that goes nowhere')
    const joined = gConcat(...places)
    return result<File2Answer>('File2Answer', {
      served: isBefore(after, next), more: read.more, len: envelopes.length, surge: read.surge, is_empty: !envelopes.length,
      keepD: read.keepDays, next: () => next.slice(), places: () => joined.slice(), raw: (i) => envelopes[i]?.slice(),
    })
  }
}

/**
 * Compares from the first byte on, so [1, 255] is before [2, 0]. Equal places give false, which
 * makes the order strict. Both must have the same length.
 */
function isBefore(a: Uint8Array, b: Uint8Array): boolean {
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return a[i]! < b[i]!
  return false
}

// ── Sending ──────────────────────────────────────────────────────────────────────────────────────────────────────

const sent = record({ day: u16, sealed: u16 })
/**
 * What export saves. The number of chunks, the deposit keys and the mailbox ids are not in it,
 * since the constructor and mailboxOf derive them again.
 */
const layout = record({
  fileKey: fixed(32), eraseSecret: fixed(32), size: count, hash: fixed(32),
  /** The date of what is sealed next, 0 for today's; and by mailbox the newest sealed and how many there were. */
  days: list(u16, MAX_BOXES), boxes: list(sent, MAX_BOXES),
})
const state = blob('file being sent', layout)

export class File2Out extends CoreObject {
  readonly #state: ValueOf<typeof layout>
  readonly #facts: Facts
  readonly #reading: Reading
  #redated = false

  private constructor(from: ValueOf<typeof layout>) {
    const n = file2_chunks(from.size)
    const { fileKey, eraseSecret, size, hash } = from
    // The deposit keys are made by walking over boxes, so a list of the wrong length would give
    // the file too few or too many mailboxes.
    if (from.boxes.length !== boxesOf(n) || from.days.length !== boxesOf(n)) throw new Error('core: not a readable file being sent')
    super('File2Out')
    this.#state = from
    const depositKeys = from.boxes.map((_, b) => ed25519Public(depositSeed(eraseSecret, b)))
    // Holds the same key arrays as #state and not copies: zeroing them in release clears them for
    // #reading as well.
    this.#facts = { fileKey, eraseSecret, size, hash, n, depositKeys }
    this.#reading = new Reading(this.#facts)
  }

  /**
   * Draws new keys at each call, so a file sent twice gets other mailboxes and another fid.
   */
  static begin(size: number, hash: Uint8Array): File2Out {
    const boxes = boxesOf(file2_chunks(size))
    return new File2Out({
      fileKey: randomBytes(32), eraseSecret: randomBytes(32), size, hash: exactly(hash, 32, 'hash').slice(),
      days: Array.from({ length: boxes }, () => 0), boxes: Array.from({ length: boxes }, () => ({ day: 0, sealed: 0 })),
    })
  }
  static restore(from: Uint8Array): File2Out {
    // Reads from a copy, so that wiping the keys later leaves the caller's bytes alone.
    return new File2Out(state.read(from.slice()))
  }

  export(): Uint8Array {
    this.alive()
    return state.write(this.#state)
  }
  fid(): string {
    this.alive()
    return fidOf(this.#facts)
  }
  n(): number {
    return this.#facts.n
  }
  boxes(): number {
    return this.#facts.depositKeys.length
  }
  mailbox(b: number): Uint8Array {
    this.alive()
    return mailboxOf(this.#facts, b)
  }
  /**
   * Whether the mailbox of chunk i takes one more envelope. Ask before chunk, which throws when
   * this is false.
   */
  room(i: number): boolean {
    return this.sealedIn(boxOfChunk(i)) < BOX_ENVELOPES
  }

  chunk(i: number, data: Uint8Array, now_ms: number): Uint8Array {
    this.alive()
    const { fileKey, eraseSecret, size, n } = this.#facts
    const b = boxOfChunk(i)
    if (!Number.isInteger(i) || i < 0 || i >= n) throw new RangeError(`core: no chunk ${i}`)
    // Just the last chunk may be shorter: a file of 59,710 bytes has chunks of 59,700 and 10
    // bytes, and an empty file one of 0.
    if (data.length !== Math.min(CHUNK_DATA, size - i * CHUNK_DATA)) throw new RangeError(`core: chunk ${i} has another length`)
    if (!this.room(i)) throw new Error('core: file retry budget')
    // A mailbox keeps its date until redate sets it to 0. On day 20,500 the date is 20,499; after
    // redate, with a fraction below 1, it is one from 20,494 to 20,499.
    const day = this.#state.days[b] ||= dayOf(now_ms) - 1 - (this.#redated ? Math.floor(randomFraction() * 6) : 0)
    const box = this.#state.boxes[b]!
    // Counted before sealing: if a later step throws, the count is too high rather than too low,
    // and the bound on envelopes still holds.
    box.sealed++
    // A date drawn after redate may be older than the last one, and bornD must go on naming the
    // newest.
    box.day = Math.max(box.day, day)
    const mailbox = mailboxOf(this.#facts, b)
    const nonce = randomBytes(NONCE_LENGTH)
    const key = chunkKey(fileKey)
    const seed = depositSeed(eraseSecret!, b)
    const place = erasePlace(eraseSecret!, b)
    try {
      // The number of the chunk is sealed in front of its data, and the mailbox is bound in as
      // associated data: the envelope's contents do not open under another mailbox.
      const sealed = aeadSeal(key, nonce, gConcat(u64le(i), data), mailbox)
      const depositKey = this.#facts.depositKeys[b]!
      const envelope = writeEnvV2({
        depositKey, day, ackTag: place.slice(0, 16), envelope: gConcat(mailbox, readerOf(this.#facts, b), nonce, sealed, randomBytes(TAIL_SIZE)),
      }, (statement) => ed25519Sign(seed, depositKey, statement))
      return encodeRequest({ kind: 'Mail', mail: { kind: 'Deposit', envelope } })
    } finally {
      // Runs on failure too. The deposit keys stay, as they are public.
      for (const secret of [key, seed, place]) secret.fill(0)
    }
  }

  /**
   * After a long pause the old date is refused, or this clock runs ahead: what is sealed next is dated anew, a few days back.
   * Each mailbox draws its own date, for an odd one that they share would tell that they belong together.
   */
  redate(): void {
    this.alive()
    // Zero makes the next chunk of a mailbox draw a date. The counts and the newest dates in boxes
    // stay as they are.
    this.#state.days.fill(0)
    this.#redated = true
  }
  /**
   * 0 as long as nothing was sealed, and for a number without a mailbox.
   */
  bornD(b: number): number {
    return this.#state.boxes[b]?.day ?? 0
  }
  sealedIn(b: number): number {
    return this.#state.boxes[b]?.sealed ?? 0
  }

  link(group: boolean): Uint8Array {
    this.alive()
    return writeLink(this.#facts, !group)
  }
  /** By what a relay may hold of the mailbox, chunks that were sealed again included. */
  holdBits(b: number): number {
    // Called for its checks: it throws if the object is no longer alive or there is no mailbox b.
    this.mailbox(b)
    // Counts each envelope at the size of the largest, so a short last chunk is overrated: 1,000
    // bytes count as 1,200, a large file as MAX_FILE_ENVELOPE.
    const whole = Math.min(this.#facts.size + 200, MAX_FILE_ENVELOPE)
    return Math.min(26, fileHoldBits(this.sealedIn(b) * whole))
  }
  request(b: number, relay_pub: Uint8Array, mode: number, after: Uint8Array): Uint8Array {
    this.alive()
    return this.#reading.request(b, relay_pub, mode, after)
  }
  answer(b: number, resp: Uint8Array, mode: number, after: Uint8Array): File2Answer {
    this.alive()
    return this.#reading.answer(b, resp, mode, after)
  }
  erase(b: number): Uint8Array {
    // Again for the checks, since erasePlace would derive a key for any number.
    this.mailbox(b)
    return erasePlace(this.#state.eraseSecret, b)
  }

  protected release(): void {
    this.#state.fileKey.fill(0)
    this.#state.eraseSecret.fill(0)
  }
}
export const file2_new = (size: number, hash: Uint8Array): File2Out => File2Out.begin(size, hash)

// ── Receiving ────────────────────────────────────────────────────────────────────────────────────────────────────

export interface File2Chunk extends CoreResult {
  /**
   * The number within the whole file, not within the mailbox.
   */
  index(): number
  data(): Uint8Array
}

export class File2In extends CoreObject {
  readonly #facts: Facts
  readonly #reading: Reading
  readonly #key: Uint8Array

  constructor(link: Uint8Array) {
    // Before super, so a bad link throws before there is an object with keys to wipe.
    const facts = readLink(link)
    super('File2In')
    this.#facts = facts
    this.#reading = new Reading(facts)
    this.#key = chunkKey(facts.fileKey)
  }

  fid(): string {
    return fidOf(this.#facts)
  }
  n(): number {
    return this.#facts.n
  }
  size(): number {
    return this.#facts.size
  }
  boxes(): number {
    return this.#facts.depositKeys.length
  }
  /**
   * The link's claim about the whole file. open deals with single chunks and does not compare them
   * with it.
   */
  hash(): Uint8Array {
    return this.#facts.hash.slice()
  }
  mailbox(b: number): Uint8Array {
    this.alive()
    return mailboxOf(this.#facts, b)
  }
  request(b: number, relay_pub: Uint8Array, mode: number, after: Uint8Array): Uint8Array {
    this.alive()
    return this.#reading.request(b, relay_pub, mode, after)
  }
  answer(b: number, resp: Uint8Array, mode: number, after: Uint8Array): File2Answer {
    this.alive()
    return this.#reading.answer(b, resp, mode, after)
  }

  /**
   * Checks who laid the envelope before opening it. The signature is needed besides the sealing,
   * since all who hold the link have the chunk key, but a group's reader has no deposit key to
   * sign with.
   */
  open(env2: Uint8Array): File2Chunk {
    this.alive()
    const env = readEnvV2(env2)
    const b = this.#facts.depositKeys.findIndex((key) => bytesEq(key, env.depositKey))
    if (b < 0 || !mayLay(env, sha256) || !ed25519Verify(env.depositKey, env.signature, envV2Statement(env2))) {
      throw new Error('core: not an envelope of this file')
    }
    // Skips the mailbox and the reader's tag, 32 bytes together, and the random tail. What is left
    // is the nonce and then the sealed chunk.
    const sealed = env.envelope.subarray(32, -TAIL_SIZE)
    const plain = aeadOpen(this.#key, sealed.subarray(0, NONCE_LENGTH), sealed.subarray(NONCE_LENGTH), boxOf(env.envelope))
    const index = readU64le(plain)
    // The number comes from inside the seal, yet it must fit the mailbox whose key signed: chunk
    // 1000 in mailbox 0 is refused, as is a number from n upwards.
    if (boxOfChunk(index) !== b || index >= this.#facts.n) throw new Error('core: a chunk of another mailbox')
    const data = plain.subarray(8)
    return result<File2Chunk>('File2Chunk', { index: () => index, data: () => data.slice() })
  }
  /** Empty for a group's link: there only the sender erases. */
  erase(b: number): Uint8Array {
    // Unlike the sender's erase, this gives an empty array and does not throw for a number without
    // a mailbox.
    const { eraseSecret, depositKeys } = this.#facts
    return eraseSecret && depositKeys[b] ? erasePlace(eraseSecret, b) : NOTHING.slice()
  }

  protected release(): void {
    this.#key.fill(0)
    this.#facts.fileKey.fill(0)
    this.#facts.eraseSecret?.fill(0)
  }
}
