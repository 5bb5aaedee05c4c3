import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { gConcat, hex } from '../../src/base/bytes.ts'
import { coreInit, ed25519Public, randomBytes } from '../../src/core/index.ts'
import { blockId, mapKey, ownerKey, ownerSeed, signEntry, V, weekOf, writeBody, type OwnerKey } from '../../src/registry/index.ts'
import { decode, encode } from '../../src/wire/index.ts'
import { BODY, ENTRY, header as headerField, writeEntry } from '../../src/wire/names/index.ts'
import { recordKey, Store } from '../store.ts'
import { Chain, DAY, randomNote, START } from './chain.fixture.ts'
import { readClaim } from './claim.ts'
import { copyState, partOf } from './copying.ts'
import { MAX_BESIDE } from './draft.ts'
import { restPart, type Message } from './messages.ts'
import type { Peers } from './peers.ts'
import { writeRest } from './rest.ts'
import { State } from './state.ts'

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

test('while a line is being written whoever asks sees the state before it, whole', async () => {
  await chain.add(START + 30)
  const claim = chain.claim('@annabel')
  await chain.add(START + 35, claim.frame)
  await chain.add(START + 40, chain.keyOf(claim))
  const { number } = chain.state.rest
  let isWritten = false
  const written = chain.add(START + 60).then(() => (isWritten = true))
  const seen = new Set<string>()
  while (!isWritten) {
    seen.add(`${chain.nameOf(claim) !== undefined} ${chain.state.rest.number > number}`)
    await new Promise((resolve) => void setImmediate(resolve))
  }
  await written
  expect([...seen].filter((one) => one !== 'true true')).toEqual(['false false'])
})

test('where a bucket is full nobody gets a new name, and everybody keeps theirs', async () => {
  const first = await chain.take(START + 30, '@annabel')
  Object.defineProperty(chain.state, 'beside', { value: () => MAX_BESIDE })
  const second = await chain.take(START + 90, '@boriska')
  expect([chain.ownerOf(first), chain.ownerOf(second)]).toEqual([hex(first.owner.hash), ''])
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

test('relays earn nothing that a waiting claim may get back', async () => {
  let turn = START
  while (weekOf(turn) === weekOf(START)) turn += 3600
  await chain.take(turn - 300, '@annabel')
  const roll = (secret: Uint8Array) => writeEntry({
    type: ENTRY.roll, body: writeBody(ENTRY.roll, { week: chain.state.week, changes: [] }), auth: gConcat(ed25519Public(secret), new Uint8Array(64)),
  })
  const late = chain.paid(chain.claim('@annabel'), 10 * V)
  const pays = chain.paid(chain.claim('@boriska'), 30_000)
  await chain.add(turn - 200, pays.frame, ...chain.secrets.map(roll))
  await chain.add(turn - 195, chain.keyOf(pays))
  await chain.add(turn - 10, late.frame)
  await chain.add(turn + 5)
  await chain.add(turn + 40)
  expect([chain.state.rest.pot, chain.state.head.block.notesSize]).toEqual([10 * V, 2 + 2 + 3])
  await chain.add(turn + 45, chain.keyOf(late))
  await chain.add(turn + 80)
  expect([chain.state.rest.pot, chain.state.head.block.notesSize]).toEqual([10_000, 2 + 2 + 3 + 1])
})

test('a claim whose notes were spent before gets nothing, also not for free', async () => {
  await chain.add(START + 30)
  const notes = [randomNote(), randomNote()]
  const [first, second] = ['@annabel', '@boriska'].map((name) => chain.paid(chain.claim(name), 10 * V, notes))
  await chain.add(START + 35, first!.frame)
  expect(chain.state.isOfUse(second!.frame, START + 36)).toBe(true)
  await chain.add(START + 60)
  expect(chain.state.isOfUse(second!.frame, START + 61)).toBe(false)
  // A leader that does not care puts it into a block all the same.
  await chain.add(START + 65, chain.keyOf(first!), second!.frame)
  await chain.add(START + 70, chain.keyOf(second!))
  await chain.add(START + 90)
  expect([chain.ownerOf(first!), chain.ownerOf(second!)]).toEqual([hex(first!.owner.hash), ''])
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

test('a claim that comes again after an hour counts alike for a relay that missed some lines', async () => {
  const store = await Store.open(join(folder, 'other'))
  const other = await State.open(store, chain.genesis)
  const blocks = [await chain.add(START + 30)]
  const claim = chain.claim('@annabel')
  blocks.push(await chain.add(START + 35, claim.frame))
  for (const slot of [60, 3660, 3690]) blocks.push(await chain.add(START + slot))
  const { body } = readClaim(claim.frame)
  const stamp = { height: chain.state.head.block.height, number: 0 }
  const again = signEntry(chain.state.chain, ENTRY.claim, writeBody(ENTRY.claim, { ...body, stamp }), claim.owner)
  blocks.push(await chain.add(START + 3695, again))
  const line = await chain.add(START + 3720)
  await other.certified(line, new Uint8Array(0), blocks)
  expect(hex(writeRest(other.rest))).toBe(hex(writeRest(chain.state.rest)))
  await store.close()
})

test('a relay that was away for weeks takes the state of another one, and notices each byte that is not certified', async () => {
  const names = ['@annabel', '@boriska', '@catherine']
  const first = await chain.take(START + 30, names[0]!)
  const store = await Store.open(join(folder, 'other'))
  const other = await State.open(store, chain.genesis)
  const peers = (give: (message: Message) => Promise<Uint8Array | undefined>) => ({ ask: (_: Uint8Array, message: Message) => give(message) }) as unknown as Peers
  const honest = peers((message) => partOf(chain.state, message))
  await copyState(other, honest, new Uint8Array(32))
  expect(hex(other.name(mapKey(first.name.index, 5))!.ownerKeyHash)).toBe(hex(first.owner.hash))

  // Two turns later, while the other one goes on.
  const payment = (height: number) => writeEntry({
    type: ENTRY.payment, auth: new Uint8Array(4949),
    body: encode(BODY[ENTRY.payment], {
      height, nullifier1: randomNote(), nullifier2: randomNote(), commitment1: randomNote(), commitment2: randomNote(), out: 10_000, note1: randomBytes(122),
      note2: randomBytes(122), proofHash: randomBytes(32), stamp: { height, number: 0 },
    }),
  })
  await chain.add(START + 3600, payment(1), payment(1))
  const second = await chain.take(START + 8 * DAY, names[1]!)
  const third = await chain.take(START + 20 * DAY, names[2]!)
  const liar = peers(async (message) => {
    const answer = await partOf(chain.state, message)
    if (message.kind !== 'Buckets' || !answer) return answer
    const changed = answer.slice()
    changed[changed.length - 20]! ^= 1
    return changed
  })
  await expect(copyState(other, liar, new Uint8Array(32))).rejects.toThrow('Moving')
  expect(other.name(mapKey(third.name.index, 5))).toBeUndefined()
  // Nor does one that answers, but hardly ever, keep this one for long.
  let clock = 0
  const slow = peers((message) => {
    clock += 8000
    return message.kind === 'Rest' ? partOf(chain.state, message).then((answer) => answer && encode(restPart, { ...decode(restPart, answer), bytes: new Uint8Array(1) })) : partOf(chain.state, message)
  })
  await expect(copyState(other, slow, new Uint8Array(32), () => clock)).rejects.toThrow('Slow')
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

test('a state that cannot be read is taken from others', async () => {
  const claim = await chain.take(START + 30, '@annabel')
  const from = { ask: (_: Uint8Array, message: Message) => partOf(chain.state, message) } as unknown as Peers
  const store = await Store.open(join(folder, 'other'))
  await copyState(await State.open(store, chain.genesis), from, new Uint8Array(32))
  await store.commit([{ key: recordKey('r'), value: new Uint8Array(9) }])
  const again = await State.open(store, chain.genesis)
  expect(again.name(mapKey(claim.name.index, 5))).toBeUndefined()
  await copyState(again, from, new Uint8Array(32))
  expect([again.isWhole, hex(again.head.id), again.name(mapKey(claim.name.index, 5)) !== undefined]).toEqual([true, hex(chain.state.head.id), true])
  await store.close()
})

test('a relay that has a name which no other one knows lets go of it', async () => {
  const claim = await chain.take(START + 30, '@annabel')
  const store = await Store.open(join(folder, 'other'))
  const other = await State.open(store, chain.genesis)
  const known = mapKey(claim.name.index, 5)
  const madeUp = gConcat(known.subarray(0, 2), new Uint8Array(30))
  await other.learn([{ mapKey: madeUp, state: chain.state.stateOf(known)! }])
  expect(other.name(madeUp)).toBeDefined()
  await copyState(other, { ask: (_: Uint8Array, message: Message) => partOf(chain.state, message) } as unknown as Peers, new Uint8Array(32))
  expect([other.name(madeUp), other.isWhole, hex(other.name(known)!.ownerKeyHash)]).toEqual([undefined, true, hex(claim.owner.hash)])
  await store.close()
})

test('what came of a copy stays when it breaks off, and a bucket that somebody filled is no end of it', async () => {
  const claim = await chain.take(START + 30, '@annabel')
  const place = mapKey(claim.name.index, 5)
  const beside = (many: number) => Array.from({ length: many }, () => ({ mapKey: gConcat(place.subarray(0, 2), randomBytes(30)), state: chain.state.stateOf(place)! }))
  await chain.state.learn(beside(1500))
  Object.defineProperty(chain.state, 'isWhole', { value: true })
  const turn = Math.ceil(START / (7 * DAY)) * 7 * DAY
  await chain.add(START + 65, chain.paid(chain.claim('@boriska'), 10 * V).frame)
  await chain.add(turn)
  await chain.add(turn + 35, chain.paid(chain.claim('@clarissa'), 10 * V).frame)
  await chain.add(turn + 60)
  const store = await Store.open(join(folder, 'other'))
  const other = await State.open(store, chain.genesis)
  const from = (lasts: (message: Message) => boolean) =>
    ({ ask: async (_: Uint8Array, message: Message) => (lasts(message) ? partOf(chain.state, message) : undefined) }) as unknown as Peers
  let names = 0
  const copy = (peers: Peers) => copyState(other, peers, new Uint8Array(32))
  await expect(copy(from(({ kind }) => kind !== 'Names' || names++ < 5))).rejects.toThrow('Silent')
  expect(other.beside(place)).toBe(600)
  await expect(copy(from((message) => message.kind !== 'Leaves' || message.notes < 2))).rejects.toThrow('Silent')
  expect([other.beside(place), other.money.edges.notes.size]).toEqual([1501, 2])
  await copy(from(() => true))
  expect([other.isWhole, hex(other.head.id), other.money.edges.notes.size]).toEqual([true, hex(chain.state.head.id), 4])
  await store.close()
})

test('a relay whose money went on behind the block that a network starts over from takes all of it from others', async () => {
  await chain.add(START + 30)
  await chain.add(START + 35, chain.paid(chain.claim('@annabel'), 10 * V).frame)
  await chain.add(START + 60)
  const next = new Chain(folder, chain)
  await chain.add(START + 65, chain.paid(chain.claim('@boriska'), 10 * V).frame)
  await chain.add(START + 90)
  await chain.close()
  chain = await next.open()
  expect([chain.state.isWhole, chain.state.money.edges.notes.size]).toEqual([false, 0])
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
