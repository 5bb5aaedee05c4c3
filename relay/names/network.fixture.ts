/** Relays that keep a registry of names together, and a client that asks them as one of the page does. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { bytesEq, gConcat } from '../../src/base/bytes.ts'
import { grind, hkdfSha256 } from '../../src/core/binding.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import {
  blind, digest, drawHolders, LANE, mapKey, openAnswer, ownerKey, ownerSeed, readStemKey, rowId, sealCall, sealClaim, sealPush, sealRecord, search,
  Trust, TRIAL_WORK, writeGenesis, type Blind, type Hold, type OwnerKey, type Proven,
} from '../../src/registry/index.ts'
import { decode, encode, type Response } from '../../src/wire/index.ts'
import {
  CLAIM_REFUSAL, decodeWhole, n16, n64, OPEN, query, signersQuestion, STEM, STEM_ANSWER, STEM_CODE, stemKeys, taken, type Query, type StemKey,
} from '../../src/wire/names/index.ts'
import { Caller, dial } from '../caller.ts'
import { startRelay, type Relay } from '../index.ts'
import { relayKeys, type Keys } from '../keys.ts'

export interface Network {
  relays: Relay[]
  keys: Keys[]
  genesis: Uint8Array
  /** Their disks. */
  folders: readonly string[]
  /** Unix seconds. */
  now(): number
  /** All clocks go on from so many seconds later. */
  leap(seconds: number): void
  restart(relay: number): Promise<void>
  stop(): Promise<void>
}

/** `speed`: how much faster their clock runs than ours. `founders`: the first ones, whom the genesis names; others are linked alone. */
export async function startNetwork(many: number, speed = 1, grants: readonly Uint8Array[] = [], founders = many): Promise<Network> {
  await coreInit()
  const begun = Date.now()
  let leapt = 0
  const clock = () => begun + leapt + (Date.now() - begun) * speed
  const folders = await Promise.all(Array.from({ length: many }, () => mkdtemp(join(tmpdir(), 'zelna-names-'))))
  const keys = await Promise.all(folders.map((folder) => relayKeys(folder, false, randomBytes, () => {})))
  const genesis = writeGenesis({
    now: clock() / 1000, work: TRIAL_WORK, gridS: 60, grants,
    stations: keys.slice(0, founders).map(({ publicKey, vote }, i) =>
      ({ key: publicKey, voteKey: vote.publicKey, operator: `operator ${i}`, host: `r${i}.localhost`, port: 9000 + i, keepMailDays: 30 })),
  })
  const start = (i: number, port = 0) => startRelay({ data: folders[i]!, clock, port })
  const relays = await Promise.all(folders.map((_, i) => start(i)))
  const join_ = async (relay: Relay) => {
    await relay.link(relays.map(({ line }) => line))
    await relay.names(genesis)
  }
  await Promise.all(relays.map(join_))
  return {
    relays, keys, genesis, folders, now: () => Math.floor(clock() / 1000), leap: (seconds) => void (leapt += seconds * 1000),
    async restart(i) {
      const { port } = relays[i]!
      await relays[i]!.stop()
      await join_(relays[i] = await start(i, port))
    },
    async stop() {
      await Promise.all(relays.map((relay) => relay.stop()))
      await Promise.all(folders.map((folder) => rm(folder, { recursive: true })))
    },
  }
}

/** What a client has to know of them. */
export interface Asked extends Pick<Network, 'keys' | 'genesis' | 'now'> {
  relays: readonly Pick<Relay, 'line'>[]
}

/** A receipt goes lost with the connection that it would have come by. */
const RECEIPT_MS = 60_000

/** Everything that names need of a client, without its care for who learns what. */
export class NamesCaller {
  readonly trust: Trust
  readonly receipts: Uint8Array[] = []

  private constructor(private readonly network: Asked, private readonly caller: Caller) {
    this.trust = Trust.genesis(network.genesis)
    caller.onPush = (push) => {
      if (push.kind === 'Stem' && push.type === STEM_ANSWER.receipt) this.receipts.push(push.body.slice())
    }
  }

  static async connect(network: Asked, entry: number, headers?: Record<string, string>): Promise<NamesCaller> {
    const caller = await Caller.connect(dial(network.relays[entry]!.line, headers), network.keys[entry]!.publicKey)
    await caller.ask({ kind: 'Hello', anonymous: true })
    return new NamesCaller(network, caller)
  }

  close(): void {
    this.caller.close()
  }

  async open(type: number, body: Uint8Array): Promise<{ type: number; body: Uint8Array }> {
    return wrapped(await this.caller.ask({ kind: 'Names', version: 1, type, body }))
  }

  /** The newest block that the entry knows. */
  async head(): Promise<void> {
    const { body } = await this.open(OPEN.directory, Uint8Array.of(1, 1, 0))
    this.trust.newest(body, this.network.now())
  }

  /** Over the turn that ends the week of the held table. */
  async nextWeek(): Promise<void> {
    const { body } = await this.open(OPEN.signers, encode(signersQuestion, { version: undefined, net: 1, form: 3, week: this.trust.week }))
    this.trust.turn(body, this.network.now())
  }

  /** Until the entry knows more than the first block. */
  async linked(): Promise<void> {
    for (await this.head(); !this.trust.pin.height; await this.head()) await new Promise((resolve) => setTimeout(resolve, 50))
  }

  async stemKey(relay: number): Promise<StemKey> {
    const row = this.trust.rows.find(({ key }) => bytesEq(key, this.network.keys[relay]!.publicKey))!
    for (;;) {
      const { body } = wrapped(await this.caller.ask({ kind: 'Stem', version: 1, type: STEM.keys, body: rowId(row) }))
      const [bytes] = decode(stemKeys, body)
      // A busy machine answers the entry too late, at this speed.
      if (bytes) return readStemKey(bytes.slice(), rowId(row), row.voteKey, this.network.now())!
    }
  }

  raw(type: number, body: Uint8Array): Promise<Response> {
    return this.caller.ask({ kind: 'Stem', version: 1, type, body })
  }

  async sealed(type: number, cell: Uint8Array, bits = 8): Promise<ReturnType<typeof wrapped>> {
    const stamp = encode(n64, grind(digest('cell', cell), bits, 0, 2 ** 24))
    const answer = wrapped(await this.raw(type, gConcat(stamp, cell)))
    const code = answer.type === STEM_ANSWER.reply ? 0 : type === STEM.push ? decode(taken, answer.body).code : decodeWhole(n16, answer.body)
    // An entry that has much to do asks for more work.
    return code > STEM_CODE.restamp + bits ? this.sealed(type, cell, code - STEM_CODE.restamp) : answer
  }

  /** The answer of one relay; a number is the entry's refusal. */
  async call(relay: number, asked: Query): Promise<Uint8Array | number> {
    const { cell, responseKey } = sealCall(await this.stemKey(relay), encode(query, asked), 2)
    const { type, body } = await this.sealed(STEM.call, cell)
    if (type !== STEM_ANSWER.reply && decodeWhole(n16, body) === STEM_CODE.busy) return this.call(relay, asked)
    return type === STEM_ANSWER.reply ? openAnswer(responseKey, body)! : decodeWhole(n16, body)
  }

  /** Brings a thing to a relay, and gives its receipt. Again while it is busy: it may not know the newest line yet. */
  async push(relay: number, thing: Query, hold = { kind: 0, a: 0, b: 0 }): Promise<Uint8Array | number> {
    for (;;) {
      const answer = await this.pushOnce(relay, thing, hold)
      const isBusy = typeof answer === 'number' ? answer === STEM_CODE.busy : answer.length === 2 && decodeWhole(n16, answer) === CLAIM_REFUSAL.Busy
      if (!isBusy) return answer
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
  }

  private async pushOnce(relay: number, thing: Query, hold: Hold): Promise<Uint8Array | number> {
    const { cells, responseKey } = sealPush(await this.stemKey(relay), encode(query, thing), { receipt: true, hold, cells: thing.kind === 'Claim' ? 4 : undefined! })
    for (const cell of cells) {
      const { code } = decode(taken, (await this.sealed(STEM.push, cell)).body)
      if (code) return code
    }
    for (const end = performance.now() + RECEIPT_MS; performance.now() < end;) {
      const receipt = this.receipts.flatMap((one) => openAnswer(responseKey, one) ?? [])[0]
      if (receipt) return receipt
      await new Promise((resolve) => setTimeout(resolve, 5))
    }
    return STEM_CODE.busy
  }

  async lookup(relay: number, name: string | Blind): Promise<Proven> {
    const key = mapKey((typeof name === 'string' ? blind(name) : name).index, 5)
    const answer = await this.call(relay, { kind: 'Lookup', height: this.trust.pin.height, mapKey: key, held: [] })
    if (typeof answer === 'number' || answer.length === 2) throw new Error(`refused: ${answer}`)
    return this.trust.state(key, answer, this.network.now())
  }
}

function wrapped(answer: Response): { type: number; body: Uint8Array } {
  if (answer.kind !== 'Names' && answer.kind !== 'Stem') throw new Error(JSON.stringify(answer))
  return { type: answer.type, body: answer.body.slice() }
}

export interface TestClaim {
  name: Blind
  owner: OwnerKey
  lane: OwnerKey
  id: Uint8Array
  thing: Query
}

/** A finished claim of a free name, with the first record. */
export function claimOf(text: string | Blind, { trust }: Pick<NamesCaller, 'trust'>, now: number, master = randomBytes(32), addr = 'an address'): TestClaim {
  const name = typeof text === 'string' ? blind(text) : text
  const [owner, lane] = [ownerKey(ownerSeed(master, 0, 0)), ownerKey(ownerSeed(master, 0, LANE))]
  const record = sealRecord(
    { index: name.index, class: 2, serial: 1, lane: 0, revision: 1, slot: now - 1_793_577_600 }, name.recordKey,
    { display: '', profile: { about: typeof text === 'string' ? text : '', mode: 2, addr } }, lane,
  )
  const sealed = sealClaim({
    index: name.index, tier: 5, sigma: randomBytes(32), nextKeyHash: randomBytes(32), origin: randomBytes(56), hint: hkdfSha256(master, new Uint8Array(0), name.index, 96),
    certificate: { notAfter: now + 80 * 86_400, renewKeyHash: new Uint8Array(32), lanes: [lane.hash] }, owner, record,
  }, trust, drawHolders(trust.rows, Math.random))
  const { height, id: block } = trust.pin
  const { found } = search({ key: sealed.stampKey, height, block, work: TRIAL_WORK[0] }, 0, 1e6)
  return { name, owner, lane, id: sealed.id, thing: { kind: 'Claim', claim: sealed.finish(trust.chain, found!) } }
}
