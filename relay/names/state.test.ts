import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { gConcat, hex } from '../../src/base/bytes.ts'
import { coreInit, ed25519Public, ed25519Sign, randomBytes, x25519Public } from '../../src/core/index.ts'
import {
  blockId, digest, isShare, keyFrom, LINE_S, mapKey, openShare, ownerKey, ownerSeed, sealStatement, signEntry, tableHash, Trust, TRIAL_WORK,
  weekOf, writeBody, writeCertificate, writeGenesis,
  type OwnerKey,
} from '../../src/registry/index.ts'
import { encode } from '../../src/wire/index.ts'
import { BLOCK, BODY, ENTRY, header as headerField, writeEntry, type NameState } from '../../src/wire/names/index.ts'
import { Store } from '../store.ts'
import { readClaim } from './claim.ts'
import { copyState, partOf } from './copying.ts'
import type { Message } from './messages.ts'
import type { Peers } from './peers.ts'
import { claimOf, type TestClaim } from './network.fixture.ts'
import { inherit, storeOf } from './older.ts'
import type { Block } from './order.ts'
import { writeRest } from './rest.ts'
import { State } from './state.ts'

const DAY = 86_400
const START = Date.UTC(2026, 11, 1) / 1000

/** One signer and three holders, whose secrets the test has: blocks are made by hand, at any time. */
class Chain {
  readonly secrets: Uint8Array[]
  readonly genesis: Uint8Array
  readonly trust: Trust
  state!: State
  private store!: Store
  private blocks: Block[] = []
  private tip!: Pick<Block, 'id' | 'header'>

  constructor(private readonly folder: string, before?: Chain) {
    this.secrets = before?.secrets ?? Array.from({ length: 3 }, () => randomBytes(32))
    this.genesis = writeGenesis({
      now: START + 3600, work: TRIAL_WORK, ...(before && { older: encode(headerField, before.state.head.block) }),
      stations: this.secrets.map((secret, i) => ({
        key: x25519Public(secret), voteKey: ed25519Public(secret), operator: `${i}`, host: 'localhost', port: i, keepMailDays: 30,
      })),
    })
    this.trust = Trust.genesis(this.genesis)
  }

  async open(): Promise<this> {
    this.store = await Store.open(storeOf(this.folder, this.trust.chain))
    await inherit(this.store, this.folder, this.genesis)
    this.state = await State.open(this.store, this.genesis)
    this.tip = this.state.written.line
    return this
  }
  close(): Promise<void> {
    return this.store.close()
  }

  /** The next block, which all others make final at once. */
  async add(slot: number, ...entries: Uint8Array[]): Promise<Block> {
    const before = this.tip.header
    const height = Math.floor((slot - START) / LINE_S)
    const isLine = height > before.height
    const week = before.flags & BLOCK.turn ? weekOf(before.slot) : before.week
    const turn = weekOf(slot) > week ? weekOf(slot) : undefined
    const after = isLine ? this.state.after(this.blocks, slot, turn) : undefined
    const header = {
      ...before, ...after?.roots, nextTable: after?.table ? tableHash(after.table) : new Uint8Array(32), flags: isLine ? BLOCK.line | (turn ? BLOCK.turn : 0) : 0, week, height, slot,
      number: before.number + 1, parentSlot: before.slot, parent: this.tip.id, entries: digest('entries', ...entries),
    }
    const block: Block = { id: blockId(header), header, entries, settled: header.number - 1 }
    const shown = this.blocks
    this.blocks = [...this.blocks, block]
    this.tip = block
    if (isLine) {
      await this.state.certified(block, this.certify(block.id), shown)
      this.blocks = [block]
    }
    return block
  }

  private certify(id: Uint8Array): Uint8Array {
    const rows = this.state.rows
    const signatures = this.secrets.map((secret) => {
      const key = ed25519Public(secret)
      return [rows.findIndex(({ voteKey }) => hex(voteKey) === hex(key)), ed25519Sign(secret, key, sealStatement(id))] as const
    })
    return writeCertificate(rows, new Map(signatures))
  }

  /** A claim over the newest certified block. */
  claim(name: string): TestClaim & { frame: Uint8Array } {
    const { block, id } = this.state.head
    const trust = Object.assign(Object.create(this.trust) as Trust, {})
    Object.defineProperties(trust, {
      pin: { value: { week: block.week, height: block.height, time: block.slot, id } }, rows: { value: this.state.rows }, week: { value: this.state.week },
      chain: { value: this.state.chain },
    })
    const claim = claimOf(name, { trust }, block.slot)
    const thing = (claim.thing as { claim: Uint8Array }).claim
    const frame = thing.subarray(0, 7 + new DataView(thing.buffer, thing.byteOffset).getUint16(1) + 128)
    return { ...claim, frame }
  }

  /** What the leaders add once enough holders have opened their shares. */
  keyOf({ frame, id }: { frame: Uint8Array; id: Uint8Array }): Uint8Array {
    const { body, owner } = readClaim(frame)
    const shares = new Map(body.holders.shares.flatMap(({ row }, place) => {
      const secret = this.secrets.find((one) => hex(x25519Public(one)) === hex(this.state.rows[row]!.key))!
      const share = openShare(secret, this.state.rows[row]!, place, body, owner)
      return share && isShare(body, place, share) ? [[place, share] as const] : []
    }))
    return writeEntry({ type: ENTRY.key, body: writeBody(ENTRY.key, { claim: id, key: keyFrom(body, shares)! }), auth: new Uint8Array(0) })
  }

  nameOf(claim: TestClaim): NameState | undefined {
    return this.state.name(mapKey(claim.name.index, 5))
  }
  ownerOf(claim: TestClaim): string {
    return hex(this.nameOf(claim)?.ownerKeyHash ?? new Uint8Array(0))
  }
}

let folder: string
let chain: Chain
beforeEach(async () => {
  await coreInit()
  folder = await mkdtemp(join(tmpdir(), 'zelna-state-'))
  chain = await new Chain(folder).open()
})
afterEach(async () => {
  await chain.close()
  await rm(folder, { recursive: true })
})

test('the earlier place wins, also when its key comes later', async () => {
  await chain.add(START + 30)
  const [first, second] = [chain.claim('@annabel'), chain.claim('@annabel')]
  await chain.add(START + 35, first.frame)
  await chain.add(START + 40, second.frame)
  await chain.add(START + 45, chain.keyOf(second))
  await chain.add(START + 50, chain.keyOf(first))
  await chain.add(START + 60)
  expect(chain.ownerOf(first)).toBe(hex(first.owner.hash))
  expect(chain.state.rest.waiting).toEqual([])
})

test('a claim that never opens delays those behind it by twelve blocks, and gets nothing', async () => {
  await chain.add(START + 30)
  const [silent, patient] = [chain.claim('@annabel'), chain.claim('@annabel')]
  await chain.add(START + 35, silent.frame, patient.frame)
  await chain.add(START + 40, chain.keyOf(patient))
  // With block 3 the place is final; 12 more may bring the key.
  for (let i = 0; i < 11; i++) await chain.add(START + 45 + 5 * i)
  await chain.add(START + 150)
  expect([chain.nameOf(patient), chain.state.rest.waiting.length]).toEqual([undefined, 2])
  await chain.add(START + 180)
  expect(chain.ownerOf(patient)).toBe(hex(patient.owner.hash))
})

test('a name is renewed in time or lost, and only its owner speaks for it', async () => {
  await chain.add(START + 30)
  const claim = chain.claim('@annabel')
  await chain.add(START + 35, claim.frame)
  await chain.add(START + 40, chain.keyOf(claim))
  await chain.add(START + 60)
  const end = chain.nameOf(claim)!.leaseUntil
  const place = mapKey(claim.name.index, 5)
  const stranger = ownerKey(ownerSeed(randomBytes(32), 0, 0))
  const stamp = () => ({ height: chain.state.head.block.height, number: 0 })
  const sign = (type: typeof ENTRY.alive | typeof ENTRY.certificate, body: Uint8Array, owner: OwnerKey) => signEntry(chain.state.chain, type, body, owner)
  const alive = (serial: number, owner = claim.owner) =>
    sign(ENTRY.alive, writeBody(ENTRY.alive, { mapKey: place, serial, block: chain.state.head.id, signer: 0, stamp: stamp() }), owner)
  const certificate = (serial: number, notAfter: number, owner = claim.owner) => sign(ENTRY.certificate, writeBody(ENTRY.certificate,
    { mapKey: place, serial, notAfter, renewKeyHash: new Uint8Array(32), lanes: [stranger.hash], stamp: stamp() }), owner)

  /** Whether an entry changes the name at a time, by what a line after it shows. */
  const tries = async (slot: number, entry: Uint8Array) => {
    const before = chain.nameOf(claim)
    await chain.add(slot, entry)
    await chain.add(slot + 30)
    return JSON.stringify(chain.nameOf(claim)) !== JSON.stringify(before)
  }
  const soon = START + 1800
  expect(await tries(soon, certificate(2, soon + DAY))).toBe(false) // An hour must pass.
  expect(await tries(soon + 3600, certificate(2, soon + DAY, stranger))).toBe(false)
  expect(await tries(soon + 3700, certificate(2, soon + 91 * DAY))).toBe(false)
  expect(await tries(soon + 3800, certificate(5, soon + 80 * DAY))).toBe(true)
  expect([chain.nameOf(claim)!.certificateSerial, hex(chain.nameOf(claim)!.lanes[0]!)]).toEqual([5, hex(stranger.hash)])

  expect(await tries(end - 61 * DAY, alive(1))).toBe(false)
  expect(await tries(end - 59 * DAY, alive(1, stranger))).toBe(false)
  expect(await tries(end - 58 * DAY, alive(1))).toBe(true)
  expect(chain.nameOf(claim)!.leaseUntil).toBe(end + 365 * DAY)
  expect(await tries(end - 57 * DAY, alive(1))).toBe(false)

  // Lapsed: lost to its owner, and not free yet.
  const lapsed = end + (365 + 61) * DAY
  expect(await tries(lapsed, alive(2))).toBe(false)
  const takes = async (slot: number) => {
    await chain.add(slot)
    const next = chain.claim('@annabel')
    await chain.add(slot + 5, next.frame)
    await chain.add(slot + 10, chain.keyOf(next))
    await chain.add(slot + 30)
    return chain.ownerOf(next) === hex(next.owner.hash)
  }
  expect([await takes(lapsed + DAY), await takes(lapsed + 30 * DAY)]).toEqual([false, true])
})

test('stays as it was certified, also after a power cut, and follows nobody who signs another state', async () => {
  await chain.add(START + 30)
  const claim = chain.claim('@annabel')
  await chain.add(START + 35, claim.frame)
  await chain.add(START + 40, chain.keyOf(claim))
  const { header } = await chain.add(START + 60)
  const all = () => [hex(encode(headerField, chain.state.head.block)), hex(writeRest(chain.state.rest)), chain.ownerOf(claim)]
  const before = all()
  await chain.close()
  await chain.open()
  expect(all()).toEqual(before)
  expect(before[2]).toBe(hex(claim.owner.hash))
  expect(hex(chain.state.after([], START + 90).roots.namesRoot)).toBe(hex(header.namesRoot))

  const false_ = { ...header, height: header.height + 1, number: header.number + 1, slot: header.slot + 30, namesRoot: randomBytes(32) }
  const block = { id: blockId(false_), header: false_, entries: [], settled: header.number }
  await expect(chain.state.certified(block, new Uint8Array(0), [])).rejects.toThrow('differs')
  expect(all()).toEqual(before)
})

test('a relay that was away for weeks takes the state of another one, and notices each byte that is not certified', async () => {
  const names = ['@annabel', '@boriska', '@catherine']
  const take = async (slot: number, name: string) => {
    await chain.add(slot)
    const claim = chain.claim(name)
    await chain.add(slot + 5, claim.frame)
    await chain.add(slot + 10, chain.keyOf(claim))
    await chain.add(slot + 30)
    return claim
  }
  const first = await take(START + 30, names[0]!)
  const store = await Store.open(join(folder, 'other'))
  const other = await State.open(store, chain.genesis)
  const peers = (give: (message: Message) => Promise<Uint8Array | undefined>) => ({ ask: (_: Uint8Array, message: Message) => give(message) }) as unknown as Peers
  const honest = peers((message) => partOf(chain.state, message))
  await copyState(other, honest, new Uint8Array(32))
  expect(hex(other.name(mapKey(first.name.index, 5))!.ownerKeyHash)).toBe(hex(first.owner.hash))

  // Two turns later, while the other one goes on.
  const note = () => gConcat(new Uint8Array(1), randomBytes(31))
  const payment = (height: number) => writeEntry({
    type: ENTRY.payment, auth: new Uint8Array(4949),
    body: encode(BODY[ENTRY.payment], {
      height, nullifier1: note(), nullifier2: note(), commitment1: note(), commitment2: note(), out: 10_000, note1: randomBytes(122),
      note2: randomBytes(122), proofHash: randomBytes(32), stamp: { height, number: 0 },
    }),
  })
  await chain.add(START + 3600, payment(1), payment(1))
  const second = await take(START + 8 * DAY, names[1]!)
  const third = await take(START + 20 * DAY, names[2]!)
  const liar = peers(async (message) => {
    const answer = await partOf(chain.state, message)
    if (message.kind !== 'Buckets' || !answer) return answer
    const changed = answer.slice()
    changed[changed.length - 100]! ^= 1
    return changed
  })
  await expect(copyState(other, liar, new Uint8Array(32))).rejects.toThrow('Moving')
  expect(other.name(mapKey(third.name.index, 5))).toBeUndefined()
  let asked = 0
  const moving = peers(async (message) => {
    if (message.kind === 'Buckets' && !asked++) await chain.add(START + 20 * DAY + 60)
    return partOf(chain.state, message)
  })
  await copyState(other, moving, new Uint8Array(32))
  expect([hex(other.head.id), other.week, other.isWhole]).toEqual([hex(chain.state.head.id), chain.state.week, true])
  expect([first, second, third].map(({ name, owner }) => hex(other.name(mapKey(name.index, 5))!.ownerKeyHash) === hex(owner.hash))).toEqual([true, true, true])
  expect([hex(other.after([], 0).roots.notesRoot), other.after([], 0).roots.notesSize]).toEqual([hex(chain.state.head.block.notesRoot), 4])
  await store.close()
  const reopened = await Store.open(join(folder, 'other'))
  expect((await State.open(reopened, chain.genesis)).isWhole).toBe(true)
  await reopened.close()
})

test('a network that starts over keeps its names', async () => {
  await chain.add(START + 30)
  const claim = chain.claim('@annabel')
  await chain.add(START + 35, claim.frame)
  await chain.add(START + 40, chain.keyOf(claim))
  await chain.add(START + 60)
  await chain.close()
  const next = await new Chain(folder, chain).open()
  chain = next
  expect([next.state.isWhole, next.ownerOf(claim), next.state.head.block.names]).toEqual([true, hex(claim.owner.hash), 1])
  // Its relays go on, and the name is still taken.
  await next.add(START + 30)
  const late = next.claim('@annabel')
  await next.add(START + 35, late.frame)
  await next.add(START + 40, next.keyOf(late))
  await next.add(START + 60)
  expect(next.ownerOf(claim)).toBe(hex(claim.owner.hash))
})
