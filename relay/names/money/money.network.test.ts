/*
 * Sends real proofs through a running network whose clock is sped up: a grant is split between two
 * purses, the same note is tried again, and the change then pays for a name. Prover, network and
 * caller are set up once and shared. The steps build on one another, since each payment reads the
 * log as the relays hold it, and the name is paid with the third note, which the first payment
 * made.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { gConcat, hex } from '../../../src/base/bytes.ts'
import { sleep, waits } from '../../../src/base/time.ts'
import { coreInit, randomBytes } from '../../../src/core/index.ts'
import { blind, drawHolders, entryId, hiddenName, LANE, mapKey, ownerKey, ownerSeed, sealClaim, sealRecord, search, stampKey, TRIAL_WORK, V } from '../../../src/registry/index.ts'
import {
  bytesOf, contextOf, noteHash, nullifierOf, openNote, payTo, proofHash, publicAddress, purse, rootWithin, type Output, type PayRequest, type Payment,
} from '../../../src/registry/money/index.ts'
import { encode } from '../../../src/wire/index.ts'
import { claimPayment, decodeWhole, ENTRY, gridAnswer, n64, payment as paymentBody, SET, STEM_CODE, tileAnswer, writeEntry } from '../../../src/wire/names/index.ts'
import { NamesCaller, startNetwork, type Network } from '../network.fixture.ts'
import { checker } from './checker.ts'
import { PAYMENT_KEY } from './key.ts'
import { startProver } from './prover.fixture.ts'

/**
 * Goes to the network and, turned over, to `waits.scale`, so that clock and waits stay in step.
 */
const SPEED = 10
let grant: ReturnType<typeof publicAddress>
let network: Network
let prover: Awaited<ReturnType<typeof startProver>>
let anna: NamesCaller

beforeAll(async () => {
  await coreInit()
  grant = publicAddress(new Uint8Array(32).fill(1))
  prover = await startProver()
  waits.scale = 1 / SPEED
  // The grant of 100 V becomes leaf 0 of the log, the note that the test spends first.
  network = await startNetwork(4, SPEED, [gConcat(encode(n64, 1), encode(n64, 100 * V), grant.address)])
  anna = await NamesCaller.connect(network, 1)
})
afterAll(async () => {
  // Both may be missing when the setup failed halfway. The scale is put back, as it is shared by
  // all that waits in this process.
  anna?.close()
  await network?.stop()
  waits.scale = 1
})

/** All notes of the log at the newest grid point of a relay. */
async function look(relay = 2) {
  // The newest grid point comes first and its header is checked; the tile is then asked for by
  // that block's id, so that header and leaves speak of the same state.
  const grid = await anna.call(relay, { kind: 'Tiles', block: new Uint8Array(32), set: SET.grid, tile: 0 })
  const { header, certificate } = decodeWhole(gridAnswer, grid as Uint8Array)
  const { block, id } = anna.trust.head(header, certificate, network.now(), 'grid', false)
  const tile = decodeWhole(tileAnswer, (await anna.call(relay, { kind: 'Tiles', block: id, set: SET.notes, tile: 0 })) as Uint8Array)
  // A leaf is 154 bytes: the commitment's 32 and the sealed note's 122. This works as long as all
  // notes fit into tile 0.
  const leaves = Array.from({ length: tile.size }, (_, i) => tile.leaves.slice(i * 154, i * 154 + 154))
  expect(hex(rootWithin(noteHash(), leaves.map((leaf) => leaf.slice(0, 32)), 32))).toBe(hex(block.notesRoot))
  return { block, leaves }
}

/**
 * Has no limit of its own: the test's timeout ends it. Only undefined means asking again, while an
 * error goes through to the caller.
 */
async function until<T>(find: () => Promise<T | undefined>): Promise<T> {
  for (;;) {
    const found = await find()
    if (found !== undefined) return found
    await sleep(500)
  }
}

/** The path of leaf `at`, and what a payment of that one note needs beside it. */
async function pay(note: { v: number; nk: Uint8Array; rho: Uint8Array; at: number }, made: [Output, Output], name?: Uint8Array, owner?: Uint8Array) {
  const { block, leaves } = await look()
  const hash = noteHash()
  const commitments = leaves.map((leaf) => leaf.slice(0, 32))
  const path = Array.from({ length: 32 }, (_, level) => {
    // The neighbour's place on each level, whose leaves are then hashed up to that level. For leaf
    // 2 that is leaf 3, then leaves 0 and 1, then 4 to 7; where the log has no leaves, the slice
    // is empty and gives an empty subtree's root.
    const beside = Math.floor(note.at / 2 ** level) ^ 1
    return rootWithin(hash, commitments.slice(beside * 2 ** level, (beside + 1) * 2 ** level), level)
  })
  // What the outputs leave over is paid out: 100 V less 30 V and less 70 V - 10,000 leaves 10,000
  // as the fee.
  const out = note.v - made[0].v - made[1].v
  // Fills the second place, as a payment always spends two notes. Its `rho` is drawn anew each
  // time: with a fixed one the second nullifier would repeat, and the next payment would count as
  // spent. The path is 32 levels of 32 bytes.
  const dummy = { v: 0, nk: bytesOf(5n), rho: randomBytes(32).map((byte, i) => (i ? byte : 0)), index: 0, isReal: false, path: new Uint8Array(1024) }
  // The body without the proof's hash: the context that goes into the proof is made from it, so
  // the hash can only be added afterwards.
  const unproved = {
    height: block.height, nullifier1: nullifierOf(note.nk, note.rho, note.at), nullifier2: nullifierOf(dummy.nk, dummy.rho, 0, false),
    commitment1: made[0].commitment, commitment2: made[1].commitment, out, note1: made[0].sealed, note2: made[1].sealed,
  }
  const request: PayRequest = {
    version: undefined, net: 1, root: block.notesRoot, ctx: bytesOf(contextOf(anna.trust.chain, unproved, name, owner)), out,
    spent1: { v: note.v, nk: note.nk, rho: note.rho, index: note.at, isReal: true, path: gConcat(...path) }, spent2: dummy,
    made1: { v: made[0].v, address: made[0].address }, made2: { v: made[1].v, address: made[1].address },
  }
  const proof = await prover.prove(request)
  return { body: { ...unproved, proofHash: proofHash(proof) } satisfies Payment, proof }
}

function entryOf({ body, proof }: Awaited<ReturnType<typeof pay>>): Uint8Array {
  const { height, id: block } = anna.trust.pin
  // The stamp is searched for a key made from the body with a blank stamp, and the body is then
  // written again with the one found. The search starts from the caller's pin, so the test calls
  // `anna.head()` before.
  const key = stampKey(ENTRY.payment, encode(paymentBody, { ...body, stamp: { height: 0, number: 0 } }))
  const { found } = search({ key, height, block, work: TRIAL_WORK[1] }, 0, 1e6)
  return writeEntry({ type: ENTRY.payment, body: encode(paymentBody, { ...body, stamp: found! }), auth: proof })
}
/** A relay whose clock runs this fast calls one silent that checks a proof. Asked again, it has done so. */
async function submit(relay: number, entry: Uint8Array): Promise<Uint8Array | number> {
  for (;;) {
    const answer = await anna.push(relay, { kind: 'Submit', entry })
    if (answer !== STEM_CODE.busy) return answer
  }
}

test('a grant is paid on, and paid names are given for their price', { tags: ['long'], timeout: 600_000 }, async () => {
  // The circuit compiled here must give the key that relays check with, or none of its proofs
  // would hold for them.
  expect(prover.key).toBe(PAYMENT_KEY)
  await until(async () => (await look()).leaves[0])
  const boris = purse(new Uint8Array(32).fill(2))
  const change = purse(new Uint8Array(32).fill(3))
  const first = { v: 100 * V, nk: grant.nk, rho: grant.rho, at: 0 }
  const paid = await pay(first, [payTo(boris, 30 * V, new Uint8Array(0)), payTo(change, 70 * V - 10_000, new Uint8Array(0))])
  await anna.head()
  // The first check takes some seconds, for which relays do not wait whose clock runs this fast.
  await checker.check(paid.proof, Array.from({ length: 7 }, () => 1n))
  const entry = entryOf(paid)
  // One bit of the proof differs while the body still names the hash of the true one, so
  // `isPlausible` turns it down at that comparison, before the thread is asked.
  const bent = entryOf({ ...paid, proof: paid.proof.map((byte, i) => (i === 100 ? byte ^ 1 : byte)) })
  expect(await submit(3, bent)).toEqual(Uint8Array.of(0, 5))
  expect(await submit(2, entry)).toEqual(entryId(entry))
  // Three leaves: the grant, the note for Boris and the change, in the order in which the payment
  // lists its outputs.
  const leaves = await until(async () => {
    const { leaves } = await look()
    return leaves.length === 3 ? leaves : undefined
  })
  // A purse opens just what was sealed to it, so Boris finds his 30 V at leaf 1 and nothing in the
  // others.
  const found = leaves.map((leaf) => openNote(boris, leaf.slice(0, 32), leaf.slice(32))?.v)
  expect(found).toEqual([undefined, 30 * V, undefined])
  // The same note a second time.
  const again = await pay(first, [payTo(boris, 50 * V, new Uint8Array(0)), payTo(change, 50 * V - 10_000, new Uint8Array(0))])
  await anna.head()
  // Other amounts, but the same key, `rho` and place give the same first nullifier, which is spent
  // by now.
  expect(await submit(2, entryOf(again))).toEqual(Uint8Array.of(0, 6))

  // Five letters cost 10 V.
  const master = randomBytes(32)
  const name = blind('@maria')
  const [owner, lane] = [ownerKey(ownerSeed(master, 0, 0)), ownerKey(ownerSeed(master, 0, LANE))]
  const sigma = randomBytes(32)
  // The change has to be opened from the log, since spending it needs the `rho` that lies sealed
  // in it.
  const opened = openNote(change, leaves[2]!.slice(0, 32), leaves[2]!.slice(32))!
  // 40 V and the rest less 50 V go back to the same purse, so exactly 10 V are paid out. Hidden
  // name and owner enter the context, as `numbersOf` reads them from the claim again; `sigma` must
  // therefore be the same one in `sealClaim`.
  const price = await pay(
    { v: opened.v, nk: change.nk, rho: opened.rho, at: 2 }, [payTo(change, 40 * V, new Uint8Array(0)), payTo(change, opened.v - 50 * V, new Uint8Array(0))],
    hiddenName({ index: name.index, tier: 4, sigma }), owner.hash,
  )
  await anna.head()
  const record = sealRecord(
    { index: name.index, class: 1, serial: 1, lane: 0, revision: 1, slot: network.now() - 1_793_577_600 }, name.recordKey,
    { display: '', profile: { about: 'maria', mode: 2, addr: 'an address' } }, lane,
  )
  // Done in two steps: sealing gives the key to search a stamp for, and `finish` puts the stamp
  // in. The certificate lists the hash of the lane's key with which the record was sealed.
  const sealed = sealClaim({
    index: name.index, tier: 4, sigma, nextKeyHash: randomBytes(32), origin: randomBytes(56), hint: randomBytes(96),
    certificate: { notAfter: network.now() + 80 * 86_400, renewKeyHash: new Uint8Array(32), lanes: [lane.hash] }, owner, record,
    payment: { body: encode(claimPayment, price.body), proof: price.proof, refund: publicAddress(new Uint8Array(32).fill(4)).address },
  }, anna.trust, drawHolders(anna.trust.rows, Math.random))
  const { height, id: block } = anna.trust.pin
  const { found: stamp } = search({ key: sealed.stampKey, height, block, work: TRIAL_WORK[1] }, 0, 1e6)
  const claim = sealed.finish(anna.trust.chain, stamp!)
  const receipt = await until(async () => {
    const answer = await anna.push(2, { kind: 'Claim', claim })
    return answer === STEM_CODE.busy ? undefined : answer
  })
  // A refusal would be a plain number or, as above, two bytes.
  expect((receipt as Uint8Array).length).toBe(133)
  // Asked of relay 3, though relay 2 took the claim: the name has to have gone through the
  // network.
  const state = await until(async () => {
    const answer = await anna.call(3, { kind: 'Lookup', height: anna.trust.pin.height, mapKey: mapKey(name.index, 4), held: [] })
    return anna.trust.state(mapKey(name.index, 4), answer as Uint8Array, network.now()).state
  })
  expect(state.ownerKeyHash).toEqual(owner.hash)
})
