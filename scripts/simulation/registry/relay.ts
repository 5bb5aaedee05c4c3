/** One relay's part in a registry of names, and a client that believes nothing but proofs: programs of a played world. */
import { hex } from '../../../src/base/bytes.ts'
import { grind } from '../../../src/core/binding.ts'
import { coreInit, randomBytes } from '../../../src/core/index.ts'
import {
  bookRowOf, digest, drawHolders, LANE, mapKey, ownerKey, ownerSeed, sealCall, sealClaim, sealRecord, requestKeys, sealDrain, sealPush, sealStream, search, signEntry, stampKey, T0, Trust, writeBody, writeGenesis,
  type Checkpoint, type OwnerKey,
} from '../../../src/registry/index.ts'
import { proofHash } from '../../../src/registry/money/index.ts'
import { decode, encode } from '../../../src/wire/index.ts'
import { ENTRY, OPEN, query, stampedCell, stemKey, STREAM_SIZES, writeEntry, type NameState, type StemKey } from '../../../src/wire/names/index.ts'
import { limitsFrom } from '../../../relay/config.ts'
import { Journal } from '../../../relay/journal.ts'
import { keysFrom, type Keys } from '../../../relay/keys.ts'
import { Homes } from '../../../relay/links/homes.ts'
import type { RegistryWord } from '../../../relay/links/messages.ts'
import { Outbox } from '../../../relay/links/outbox.ts'
import proofOfAll from '../../../relay/names/money/proof.fixture.json'
import { Registry } from '../../../relay/names/registry.ts'
import { Shares } from '../../../relay/shares.ts'
import { Store } from '../../../relay/store.ts'
import { LIGHT } from './light.ts'
import { copyClaim, frameIn, Plot } from './plot.ts'

export { frameIn }

/**
 * What one relay takes from the played world. Of these, `file` and `host` are asked again at each
 * use and not once at the opening, so a play can change members and addresses while the relay
 * runs.
 */
export interface Seat {
  folder: string
  secret: Uint8Array
  genesis: Uint8Array
  clock(): number
  chance(): number
  reach(key: Uint8Array): { pass(word: RegistryWord): boolean } | undefined
  /** Who stands in the network's file, and where. */
  file(): readonly { key: Uint8Array; host: string }[]
  /** Where this relay is found. */
  host(): string
  log(line: string): void
}

/**
 * Nothing counts as held and the most is 1e12, so a play does not run into limits on bytes.
 * `openRelay` gives this same room to five kinds of bytes.
 */
const ROOM = { most: () => 1e12, held: () => 0 }
/** What a played disk says. */
const REFUSING = 'the disk refuses'

/** A play has no secrets, and wants to know what went wrong. */
class OpenJournal extends Journal {
  constructor(private readonly log: (line: string) => void) {
    super(log)
  }
  /**
   * A refusing disk is part of the play and gets one short line. Other errors are logged with
   * their whole stack, and whatever was thrown without being an `Error` is turned into text.
   */
  override trouble(error: unknown): void {
    this.log(error instanceof Error && error.message !== REFUSING ? `${error.stack}` : String(error))
  }
}

/**
 * Keys come from `secret` and the store lies in `folder`, so a relay that is opened again with the
 * same two has its old keys and finds its old folder.
 */
export async function openRelay({ folder, secret, genesis, clock, chance, reach, file, host, log }: Seat): Promise<Registry> {
  await coreInit()
  const keys = keysFrom(secret)
  const store = await Store.open(`${folder}/held`)
  const shares = new Shares(limitsFrom({}), clock, { 'stored byte': ROOM, 'file byte': ROOM, 'lasting byte': ROOM, 'unclaimed byte': ROOM, 'unsigned byte': ROOM }, () => {})
  const homes = new Homes(keys.publicKey)
  const outbox = new Outbox(store, '>', homes, clock, chance)
  const house = {
    folder, keys, journal: new OpenJournal(log), clock, chance, reach, shareOf: (key: Uint8Array) => shares.ofRelay(key), mail: async () => undefined,
    // Made anew from the file at each call. The key stands in it twice, as hex within the line and
    // as bytes beside it, and both have to be of the same relay.
    members: () => file().map((one) => ({ line: `wss://${one.host}?key=${hex(one.key)}`, key: one.key, operator: undefined, voteKey: undefined, keepMailDays: undefined })),
    // Port and days are those that `found` writes for its stations: change them in both places, or
    // a relay asks for another row than the genesis gives it.
    place: () => bookRowOf({ key: keys.publicKey, host: host(), port: 1, keepMailDays: 30 }),
    held: { store, outbox, homes, seed: 1, storedBytes: 1e12, hasRoom: () => true },
  }
  // The cast hides fields that `house` lacks: if `Registry.open` comes to need another one, the
  // compiler does not tell.
  return Registry.open(genesis, house as Parameters<typeof Registry.open>[1])
}

/** `operators`: of the first relays, whom the genesis names. */
export async function found(secrets: readonly Uint8Array[], now: number, operators: readonly number[]): Promise<{ genesis: Uint8Array; keys: Keys[] }> {
  await coreInit()
  const keys = secrets.map(keysFrom)
  // The length of `operators` decides how many relays get a place, and its numbers who runs them:
  // with five secrets and [0, 1, 2, 3] there are four stations, r0.test to r3.test, and the fifth
  // relay has keys only. Equal numbers make one operator of several relays.
  const stations = keys.slice(0, operators.length).map(({ publicKey, vote }, i) =>
    ({ key: publicKey, voteKey: vote.publicKey, operator: `${operators[i]}`, host: `r${i}.test`, port: 1, keepMailDays: 30 }))
  // `#stamp` below searches with this same `LIGHT`, so the work named here and the work done there
  // have to change together.
  return { genesis: writeGenesis({ now, work: [LIGHT, LIGHT], stations }), keys }
}

export interface PlayedClaim {
  index: Uint8Array
  owner: OwnerKey
  /** What is handed to receivers. */
  thing: Uint8Array
}

/** Whoever takes names and looks them up. */
export class Eyes {
  /**
   * What this client holds for proven, and the one state that its methods share. `catchUp` moves
   * it on; claims, renewals and questions take chain, rows and pin from it, so they are as old as
   * the last walk.
   */
  readonly #trust: Trust

  /**
   * `now` counts in seconds: the claims below add days to it as multiples of 86,400.
   */
  constructor(genesis: Uint8Array, private readonly now: () => number) {
    this.#trust = Trust.genesis(genesis)
  }

  /** `known`: what the build of this client brought along. */
  static async open(genesis: Uint8Array, now: () => number, known?: Checkpoint): Promise<Eyes> {
    await coreInit()
    const eyes = new Eyes(genesis, now)
    // Taken before the first walk, so `catchUp` asks from the week of the checkpoint on and not
    // from that of the genesis.
    if (known) eyes.#trust.take(known)
    return eyes
  }

  get checkpoint(): Checkpoint {
    return this.#trust.checkpoint()
  }
  /** What a resolver sees of a look at a name that may be free: two bytes of its place. */
  question(index: Uint8Array, isOpen: boolean): Uint8Array {
    const key = mapKey(index, 5)
    // Two true bytes and 30 random ones make 32. The random part is new at each call, so two
    // questions about one name differ.
    return isOpen ? key : Uint8Array.from([...key.subarray(0, 2), ...randomBytes(30)])
  }

  /** Relays that work together against others see what everybody sees. */
  plotOf(keys: readonly Keys[]): Plot {
    // Handed over as a function, because the table changes with `catchUp` and a plot has to look
    // up holders in the present one.
    return new Plot(keys, () => this.#trust.rows)
  }
  copy({ index, thing }: PlayedClaim, owner = ownerKey(ownerSeed(randomBytes(32), 0, 0))): PlayedClaim {
    return { index, owner, thing: copyClaim(this.#trust.chain, thing, owner) }
  }
  /** Keys of those whose votes count, in hex. */
  get signers(): string[] {
    return this.#trust.rows.filter(({ weight }) => weight > 0).map(({ key }) => hex(key))
  }

  get pin(): Trust['pin'] {
    return this.#trust.pin
  }

  /** Walks to the present table, and proves the newest block that the relay knows. */
  async catchUp(relay: Registry): Promise<void> {
    const ask = async (type: number, body: Uint8Array): Promise<Uint8Array> => {
      const answer = await relay.answers.open(1, type, body)
      if (answer.kind !== 'Names' || answer.type === OPEN.refusal) throw new Error('refused')
      return answer.body
    }
    for (;;) {
      const week = new Uint8Array(4)
      // Highest byte first: week 258 becomes 0, 0, 1, 2, and the question 1, 1, 3, 0, 0, 1, 2.
      new DataView(week.buffer).setUint32(0, this.#trust.week)
      const turn = await ask(OPEN.signers, Uint8Array.of(1, 1, 3, ...week)).catch(() => undefined)
      if (!turn) break
      // Outside of the `catch` above, so an error raised here leaves `catchUp` and does not pass
      // for the end of the walk. The next round asks with the week that this leaves behind.
      this.#trust.turn(turn, this.now())
    }
    this.#trust.newest(await ask(OPEN.directory, Uint8Array.of(1, 1, 0)), this.now())
  }

  async find(relay: Registry, index: Uint8Array): Promise<NameState | undefined> {
    const key = mapKey(index, 5)
    const answer = await relay.answers.answer(encode(query, { kind: 'Lookup', height: 0, mapKey: key, held: [] }))
    // An answer of two bytes is a refusal. It is thrown before any proof is read, so that a caller
    // does not take it for a name without a state.
    if (answer.length === 2) throw new Error('refused')
    return this.#trust.state(key, answer, this.now()).state
  }

  /**
   * The order matters: the lane key seals the record, the certificate names the hash of that same
   * lane, and only the sealed claim yields the key for its stamp, with which it is finished. The
   * tier of 5 has to match the one in `find`, or the name is looked up at another place.
   */
  claim(index: Uint8Array, owner = ownerKey(ownerSeed(randomBytes(32), 0, 0))): PlayedClaim {
    const trust = this.#trust
    const lane = ownerKey(ownerSeed(randomBytes(32), 0, LANE))
    const record = sealRecord({ index, class: 2, serial: 1, lane: 0, revision: 1, slot: this.now() - T0 }, randomBytes(32), { display: '' }, lane)
    const sealed = sealClaim({
      index, tier: 5, sigma: randomBytes(32), nextKeyHash: randomBytes(32), origin: randomBytes(56), hint: randomBytes(96), owner, record,
      certificate: { notAfter: this.now() + 80 * 86_400, renewKeyHash: new Uint8Array(32), lanes: [lane.hash] },
    }, trust, drawHolders(trust.rows, Math.random))
    return { index, owner, thing: encode(query, { kind: 'Claim', claim: sealed.finish(trust.chain, this.#stamp(sealed.stampKey)) }) }
  }

  /** What a client may ask or hand in, one of each kind. */
  questions(relay: Registry, { index, owner }: PlayedClaim): Uint8Array[] {
    const { height, id: block } = this.#trust.pin
    // The stamp's number is 0 at first: the search takes its key from this body, and the body is
    // then written again with the stamp found. All other fields have to stay the same between the
    // two, as in `payment` and `renewal`.
    const body = { mapKey: mapKey(index, 5), serial: 2, notAfter: this.now() + 80 * 86_400, renewKeyHash: randomBytes(32), lanes: [owner.hash], stamp: { height, number: 0 } }
    const stamp = this.#stamp(stampKey(ENTRY.certificate, writeBody(ENTRY.certificate, body)))
    const lane = ownerKey(ownerSeed(randomBytes(32), 0, LANE))
    const requests = requestKeys(randomBytes(32), { bits: 0, notAfter: this.now() + 1000 })
    const proof = Uint8Array.from(Buffer.from(proofOfAll.proof, 'base64'))
    const number = () => Uint8Array.from([...randomBytes(31), 0])
    // The proof is a ready one from a fixture, while the numbers are random. The body names it by
    // its hash, and the same bytes go along as `auth` where other entries have a signature.
    const payment = {
      height, nullifier1: number(), nullifier2: number(), commitment1: number(), commitment2: number(), out: 1000,
      note1: randomBytes(122), note2: randomBytes(122), proofHash: proofHash(proof), stamp: { height, number: 0 },
    }
    const paid = this.#stamp(stampKey(ENTRY.payment, writeBody(ENTRY.payment, payment)))
    const entries = [
      signEntry(this.#trust.chain, ENTRY.certificate, writeBody(ENTRY.certificate, { ...body, stamp }), owner),
      writeEntry({ type: ENTRY.payment, body: writeBody(ENTRY.payment, { ...payment, stamp: paid }), auth: proof }),
    ]
    return [
      ...entries.map((entry) => encode(query, { kind: 'Submit', entry })),
      encode(query, { kind: 'Lookup', height: 0, mapKey: mapKey(index, 5), held: [{ lane: 0, serial: 1, revision: 1, slot: 1 }] }),
      encode(query, { kind: 'Owners', bits: 4, prefix: 77, after: new Uint8Array(0) }),
      encode(query, { kind: 'Tiles', block, set: 1, tile: 0 }),
      encode(query, { kind: 'Record', record: sealRecord({ index, class: 2, serial: 1, lane: 0, revision: 2, slot: this.now() - T0 }, randomBytes(32), { display: '' }, lane) }),
      encode(query, sealDrain(requests, relay.stems.ownKey().subarray(0, 32), this.now(), 20, [randomBytes(16)])),
    ]
  }

  /** A question to one relay, as another one is asked to pass it on. */
  cell(to: Registry, question: Uint8Array): Uint8Array {
    return this.#stampedCell(sealCall(decode(stemKey, to.stems.ownKey()), question, 2).cell)
  }

  /** One cell of a steady stream to one relay, with something in it for another. */
  stream(to: Registry, last: Registry, thing: Uint8Array): Uint8Array {
    const [stem, lastStem] = [to, last].map(({ stems }) => decode(stemKey, stems.ownKey())) as [StemKey, StemKey]
    // Sealed twice: the thing for the last relay, and the push within a cell for the first. The
    // largest size leaves the most room, and the `!` below relies on the pushes fitting in.
    const { cells: pushes } = sealPush(lastStem, thing, { receipt: false })
    return this.#stampedCell(sealStream(stem, { stream: randomBytes(16), number: 1, size: STREAM_SIZES.at(-1)!, pushes })!)
  }

  #stampedCell(cell: Uint8Array): Uint8Array {
    const stamp = new Uint8Array(8)
    // The work is done over the digest of this very cell, so a changed cell needs a new stamp. The
    // number fills eight bytes, highest first.
    new DataView(stamp.buffer).setBigUint64(0, BigInt(grind(digest('cell', cell), 8, 0, 1e5)))
    return encode(stampedCell, { stamp, cell })
  }

  /**
   * `owner` has to be the key that the claim was made with, and the caller counts `serial`. Block
   * and height are those of the pin, so a client that has not caught up renews with an old block.
   */
  renewal(index: Uint8Array, owner: OwnerKey, serial: number): Uint8Array {
    const { id: block, height } = this.#trust.pin
    const body = { mapKey: mapKey(index, 5), serial, block, signer: 0, stamp: { height, number: 0 } }
    const stamp = this.#stamp(stampKey(ENTRY.alive, writeBody(ENTRY.alive, body)))
    return encode(query, { kind: 'Submit', entry: signEntry(this.#trust.chain, ENTRY.alive, writeBody(ENTRY.alive, { ...body, stamp }), owner) })
  }

  #stamp(key: Uint8Array) {
    const { height, id: block } = this.#trust.pin
    // Gives up after a range of 1e6, and the `!` counts on a find within it: heavier work than
    // `LIGHT` would need a wider range.
    return search({ key, height, block, work: LIGHT }, 0, 1e6).found!
  }
}

