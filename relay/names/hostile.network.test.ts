/*
 * Throws random and damaged bytes at the decoders of the names registry, then at a running
 * network, and checks that they end in a refusal and that an ordinary caller is still served. Both
 * tests get their frames from hostile(), whose choices come from the one seeded state behind
 * roll(), so an added or dropped draw changes all later frames. The first test calls decoders
 * directly through a table of samples and readers. The second sends sealed cells, openings and raw
 * frames as a client, then words as a linked relay. Both use the network and the caller that
 * beforeAll sets up.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { bytesEq, gConcat } from '../../src/base/bytes.ts'
import { waits } from '../../src/base/time.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import {
  beginningOf, bookRowOf, checkRecord, makeStemKey, openAnswer, openBox, openCall, pieceOf, PushParts, readGenesis, readStemKey, Refusal, rowId, sealAnswer, sealCall,
  sealPush, Trust, weekOf, writeBody,
} from '../../src/registry/index.ts'
import { decode, encode, WireError, type Field } from '../../src/wire/index.ts'
import {
  BODY, bookAnswer, bookRow, box, certificate, decodeWhole, directoryQuestion, drainAnswer, ENTRY, genesis, gridAnswer, headAnswer, header, longAnswer, lookupAnswer,
  nameRecord, nameState, OPEN, ownersAnswer, piece, query, readBody, readEntry, receipt, signersQuestion, STEM, stemKey, stemKeys, taken, tileAnswer,
  turnAnswer, writeEntry, type NameState, type Query,
} from '../../src/wire/names/index.ts'
import { Line } from '../links/line.ts'
import { readMessage as readWord, readReply, writeMessage as writeWord, type RegistryWord } from '../links/messages.ts'
import { linkProof } from '../links/visits.ts'
import { dial } from '../caller.ts'
import { Entries } from './entries.ts'
import { buckets, head, leavesPart, message, names as namesField, bareBlock, restPart, tail, tailPart, writeMessage, type Message } from './messages.ts'
import { claimOf, NamesCaller, startNetwork, type Network } from './network.fixture.ts'
import { recordsOf } from './records.ts'
import { restField } from './rest.ts'

/** Chance that a failing run can repeat: give its number as SEED. ROUNDS makes it last: 100 are a million frames for each decoder. */
const SEED = Number(process.env['SEED'] ?? Date.now() % 2 ** 31)
const ROUNDS = Number(process.env['ROUNDS'] ?? 1)
/**
 * With ROUNDS at 1 a decoder gets 400 frames. From 2 on a further factor of 25 applies: 2 gives
 * 20,000 and 100 gives 1,000,000.
 */
const FRAMES = 400 * ROUNDS * (ROUNDS > 1 ? 25 : 1)
/**
 * Turns for each sample or word that goes over the network: 60 in a short run, 200 for two rounds,
 * 10,000 for a hundred.
 */
const ASKED = ROUNDS > 1 ? 100 * ROUNDS : 60

let state = SEED
/**
 * One linear congruential step modulo 2^32, scaled to a whole number from 0 to below - 1.
 * Math.imul keeps the low 32 bits of a product too large for a double to hold exactly, and >>> 0
 * makes the state unsigned, without which the result could be negative. roll(2) is the top bit of
 * the state; roll(0) gives 0 but still moves the state on.
 */
function roll(below: number): number {
  state = (Math.imul(state, 1103515245) + 12345) >>> 0
  return Math.floor((state / 2 ** 32) * below)
}
const noise = (length: number) => Uint8Array.from({ length }, () => roll(256))
/** Half of them true ones with a few bytes changed, some cut. */
function hostile(samples: readonly Uint8Array[]): Uint8Array {
  if (roll(2)) return noise(roll(600))
  // The changes go into a copy: the same sample serves for all later frames, and for the
  // comparison that finds unchanged ones.
  const bad = samples[roll(samples.length)]!.slice()
  // One to three bytes are overwritten, perhaps one of them twice or with the value it had, so a
  // sample can come out unchanged.
  for (let changes = 1 + roll(3); changes > 0 && bad.length; changes--) bad[roll(bad.length)] = roll(256)
  // One in four of these is cut. The + 1 lets the cut fall anywhere up to the full length: of 10
  // bytes, 0 to 10 are left.
  return roll(4) ? bad : bad.subarray(0, roll(bad.length + 1))
}

/** Their clock runs so much faster than ours. */
const SPEED = 20
let network: Network
let anna: NamesCaller
beforeAll(async () => {
  console.log(`SEED=${SEED}`)
  await coreInit()
  // Set before the network starts, so that waits are as much shorter as its clock is faster: at 20
  // a wait of 5000 ms takes 250 ms.
  waits.scale = 1 / SPEED
  network = await startNetwork(3, SPEED)
  anna = await NamesCaller.connect(network, 1)
  await anna.linked()
})
afterAll(async () => {
  anna.close()
  await network.stop()
  // Only after the network has stopped, so that waits during its stop are still the short ones.
  waits.scale = 1
})

/** What a decoder takes it writes again as the same bytes: else one thing had two hashes, or none that its reader could make. */
function sameAgain<T>(of: Field<T>, from: Uint8Array): void {
  const value = decode(of, from)
  const again = encode(of, value)
  // Only as many bytes as were written again are compared, so what follows the value in the frame
  // does not count here. A frame that decode refuses never gets this far, as its WireError leaves
  // the function first.
  if (!bytesEq(again, from.subarray(0, again.length))) throw new Error('written again as other bytes')
}

test('noise and true bytes with some changed are refused by every decoder, or mean one thing, in no time and no memory', () => {
  const hash = randomBytes(32)
  const { block, file } = readGenesis(network.genesis)
  const claim = claimOf('@annabel', anna, network.now())
  const thing = (claim.thing as Extract<Query, { kind: 'Claim' }>).claim
  // Cuts the claim's entry off the record that follows it. An entry is its body and auth and 7
  // bytes more; the body length stands big-endian at offset 1, and the auth has 128 bytes here. A
  // body of 1000 bytes thus gives a frame of 1135. The byteOffset matters where thing is a view
  // into a larger buffer.
  const frame = thing.subarray(0, 7 + new DataView(thing.buffer, thing.byteOffset).getUint16(1) + 128)
  const body = readBody(ENTRY.claim, readEntry(frame).body)
  const stamp = { height: 1, number: 1 }
  const bodies = {
    [ENTRY.key]: writeBody(ENTRY.key, { claim: hash, key: hash }),
    [ENTRY.alive]: writeBody(ENTRY.alive, { mapKey: hash, serial: 1, block: hash, signer: 0, stamp }),
    [ENTRY.certificate]: writeBody(ENTRY.certificate, { mapKey: hash, serial: 1, notAfter: 1, renewKeyHash: hash, lanes: [hash], stamp }),
    [ENTRY.roll]: writeBody(ENTRY.roll, { week: 1, changes: [{ kind: 'Remove', key: hash }] }),
  }
  const names: NameState = {
    ownerKeyHash: hash, nextKeyHash: hash, line: hash, created: 1, leaseUntil: 1, rotationSerial: 0, certificateSerial: 1, certificateEnd: 1,
    certificateTime: 1, rotationTime: 0, renewKeyHash: hash, lanes: [hash], origin: randomBytes(56), hint: randomBytes(96),
  }
  const vote = { seed: network.keys[0]!.vote.secret, key: network.keys[0]!.vote.publicKey }
  const stem = makeStemKey(rowId({ key: network.keys[0]!.publicKey }), vote, network.now(), network.now() + 1000)
  const key = decode(stemKey, stem.bytes)
  const call = sealCall(key, randomBytes(40), 0)
  const push = sealPush(key, randomBytes(40), { receipt: true })
  const answer = sealAnswer(hash, randomBytes(40), 0)
  const begin = { version: undefined, net: 1 }
  const bytes = encode(header, block)
  const lookup = encode(lookupAnswer, {
    form: undefined, header: bytes, certificate: randomBytes(65), bucket: [{ mapKey: hash, hash }], path: randomBytes(512), state: encode(nameState, names), records: [randomBytes(50)],
  })
  const turn = encode(turnAnswer, { ...begin, header: bytes, certificate: randomBytes(65), rows: file.table })
  const made = { header: block, entries: [frame] }
  const said = { week: 1, row: 1, id: hash, slot: 5, signature: randomBytes(64) }
  const rest = { number: 1, id: hash, lines: [], claims: [{ id: hash, slot: 1 }], waiting: [{ id: hash, frame, number: 1, last: 0, paid: 0 }], rolls: [], pot: 0 }

  const entries = new Entries({ chain: block.chain, week: block.week, lastWeek: block.week, rows: file.table, table: () => file.table, line: () => ({ id: hash, slot: block.slot, notesRoot: hash }), head: { block }, genesis: file } as never)
  // By name, the true samples to damage and the function that reads one frame. A reader passes by
  // returning or by throwing a WireError or Refusal; where a changed frame must not be accepted,
  // an expect inside the reader says so.
  const decoders: Record<string, [samples: Uint8Array[], read: (from: Uint8Array) => unknown]> = {}
  const field = <T>(name: string, of: Field<T>, ...samples: Uint8Array[]) => { 
    // Reads the frame twice: decodeWhole is tried on it first, and only what it takes goes on to
    // the comparison of bytes.
    decoders[name] = [samples, (from) => {
      decodeWhole(of, from)
      sameAgain(of, from)
    }]
  }
  field('header', header, bytes)
  field('genesis', genesis, network.genesis)
  field('certificate', certificate, encode(certificate, randomBytes(80)))
  field('state', nameState, encode(nameState, names))
  field('record', nameRecord, randomBytes(4300))
  field('lookup', lookupAnswer, lookup)
  field('turn', turnAnswer, turn)
  field('head answer', headAnswer, encode(headAnswer, { ...begin, header: bytes, certificate: hash }))
  field('place', bookRow, encode(bookRow, bookRowOf({ key: hash, host: 'relay.example', port: 1, keepMailDays: 30 })))
  field('book', bookAnswer, encode(bookAnswer, { ...begin, book: file.book }))
  field('signers', signersQuestion, encode(signersQuestion, { ...begin, form: 3, week: 1 }))
  field('directory', directoryQuestion, encode(directoryQuestion, { ...begin, what: { kind: 'Head' } }))
  field('owners', ownersAnswer, encode(ownersAnswer, { bits: 0, more: 0, rows: [{ ownerKeyHash: hash, mapKey: hash, hint: randomBytes(96) }] }))
  field('drained', drainAnswer, encode(drainAnswer, { more: 0, requests: [{ id: randomBytes(16), request: hash }] }))
  // fill(1, 0, 1) sets byte 0 alone to 1; the other 132 stay random.
  field('receipt', receipt, randomBytes(133).fill(1, 0, 1))
  field('stem keys', stemKeys, encode(stemKeys, [stem.bytes]))
  field('taken', taken, randomBytes(7))
  field('grid', gridAnswer, randomBytes(1200))
  field('tile', tileAnswer, randomBytes(300))
  field('block', bareBlock, encode(bareBlock, made))
  const part = encode(tailPart, { kind: 'Votes', votes: [{ row: 1, signature: said.signature }] })
  field('tail', tail, encode(tail, { parts: [part], yours: said, top: 1, signs: true, more: false }))
  decoders['tail part'] = [[part, encode(tailPart, { kind: 'Block', block: made })], (from) => sameAgain(tailPart, from)]
  field('head', head, encode(head, { header: block, certificate: hash }))
  field('buckets', buckets, encode(buckets, [{ bucket: 1, size: 64, names: gConcat(hash, hash) }]))
  field('rest', restField, encode(restField, rest))
  field('part', restPart, encode(restPart, { head: hash, size: 9, bytes: hash }))
  field('leaves', leavesPart, encode(leavesPart, { notes: [randomBytes(154)], nullifiers: [hash] }))
  field('names', namesField, encode(namesField, [encode(nameState, names)]))
  field('long answer', longAnswer, beginningOf(lookup, hash))
  field('piece', piece, pieceOf(lookup, 0))
  field('box', box, encode(box, {
    index: hash, tier: 5, sigma: hash, nextKeyHash: hash, origin: randomBytes(56), hint: randomBytes(96), certificate: { notAfter: 1, renewKeyHash: hash, lanes: [hash] },
  }))
  field('records', recordsOf, encode(recordsOf, [randomBytes(100)]))
  decoders['queries'] = [[encode(query, claim.thing), encode(query, { kind: 'Lookup', height: 1, mapKey: hash, held: [] })], (from) => sameAgain(query, from)]
  decoders['words'] = [[writeMessage({ kind: 'Propose', block: made, signature: said.signature }), writeMessage({ kind: 'Vote', vote: said }), writeMessage({ kind: 'StemKey' })], (from) => sameAgain(message, from)]
  decoders['genesis read'] = [[network.genesis], readGenesis]
  // Object.entries gives the types as strings, so they are turned back into numbers. The first
  // sample is a true claim; the others have true bodies under a random auth. For each changed
  // frame fault() must name something, also where it still decodes.
  decoders['entries'] = [[frame, ...Object.entries(bodies).map(([type, body]) => writeEntry({ type: Number(type), body, auth: randomBytes(128) }))], (from) => {
    expect(entries.fault(from, block.slot + 1)).toBeDefined()
  }]
  for (const [type, bytes] of Object.entries(bodies)) decoders[`body ${type}`] = [[bytes], (from) => sameAgain(BODY[Number(type) as keyof typeof BODY] as Field<unknown>, from)]
  decoders['box'] = [[body.box], (from) => expect(openBox({ ...body, box: from }, hash, hash)).toBeUndefined()]
  // Decoding is not enough here: a stem key with any byte changed must give undefined under the
  // true row, vote key and time.
  decoders['stem key'] = [[stem.bytes], (from) => expect(readStemKey(from, key.row, vote.key, network.now())).toBeUndefined()]
  decoders['call'] = [[call.cell], (from) => openCall(stem.secret, from)]
  decoders['push'] = [push.cells, (from) => new PushParts(stem.secret).take(from)]
  decoders['answer'] = [[answer], (from) => expect(openAnswer(hash, from)).toBeUndefined()]
  decoders['record check'] = [[randomBytes(4300)], (from) => expect(checkRecord(from, hash, names)).toBeUndefined()]
  const trust = Trust.genesis(network.genesis)
  decoders['proof'] = [[lookup], (from) => trust.state(hash, from, network.now())]
  decoders['next signers'] = [[turn], (from) => trust.turn(from, network.now())]
  decoders['trust'] = [[trust.save()], (from) => Trust.read(from)]
  const word: RegistryWord = { kind: 'Names', number: 4, body: writeMessage({ kind: 'StemKey' }) }
  decoders['link'] = [[writeWord(word)], readWord]

  const before = process.memoryUsage().rss
  for (const [name, [samples, read]] of Object.entries(decoders)) {
    const since = performance.now()
    for (let i = 0; i < FRAMES; i++) {
      const bad = hostile(samples)
      // A true one is no frame to refuse.
      if (samples.some((sample) => sample.length === bad.length && sample.every((byte, at) => byte === bad[at]))) continue
      try {
        read(bad)
      } catch (error) {
        // A failed expect and the error of sameAgain are neither of these two, so they end the
        // test as a RangeError or TypeError would, with the decoder's name in front and the first
        // error as cause.
        if (!(error instanceof WireError) && !(error instanceof Refusal)) throw new Error(`${name}: ${String(error)}`, { cause: error })
      }
    }
    const ms = (performance.now() - since) / FRAMES
    if (ROUNDS > 1) console.log(`${name}: ${FRAMES} frames, ${ms.toFixed(3)} ms each`)
    // A mean, in which the making of the frames counts too: with 400 frames a decoder may take up
    // to 8 seconds.
    expect(ms, name).toBeLessThan(20)
  }
  // Growth of the whole process over all decoders, in MiB.
  expect((process.memoryUsage().rss - before) / 2 ** 20).toBeLessThan(150)
}, 60_000 * ROUNDS)

/** Says whatever it likes, and takes no answer amiss. */
class Liar extends Line {
  static to(line: string, key: Uint8Array): Promise<Liar> {
    return new Liar(dial(line), key).opened as Promise<Liar>
  }
  protected override fail(): void {}
}

/** Begins as the other relay does, whose key the test has. */
async function linkedLiar(): Promise<Liar> {
  const [to, as] = [network.keys[0]!, network.keys[2]!]
  const liar = await Liar.to(network.relays[0]!.line, to.publicKey)
  const say = async (message: Parameters<typeof writeWord>[0]) => {
    const answer = await liar.ask({ kind: 'Link', body: writeWord(message) })
    return readReply((answer as { body: Uint8Array }).body)
  }
  // Hello has to come first: its answer carries the nonce that the proof is made over, together
  // with both public keys.
  const hello = await say({ kind: 'Hello', key: as.publicKey })
  if (hello.kind !== 'Nonce') throw new Error('not let in')
  const proof = linkProof(as.secret, to.publicKey, as.publicKey, hello.nonce)
  expect(await say({ kind: 'Prove', proof, stores: [], names: undefined })).toMatchObject({ knowsNames: true })
  return liar
}

test('whatever a client or a linked relay says, others are served as before', async () => {
  const claim = claimOf('@annabel', anna, network.now())
  const hash = randomBytes(32)
  const queries: Query[] = [
    { kind: 'Lookup', height: 0, mapKey: hash, held: [] }, { kind: 'Owners', bits: 4, prefix: 0, after: new Uint8Array(0) }, claim.thing,
    { kind: 'Record', record: randomBytes(4300) }, { kind: 'Submit', entry: randomBytes(300) }, { kind: 'Mail', request: randomBytes(40) },
    { kind: 'Request', queue: randomBytes(16), hour: network.now(), work: 1, agreement: hash, kem: randomBytes(1088), sealed: randomBytes(5648) },
    { kind: 'Drain', queue: randomBytes(16), key: hash, hour: network.now(), bits: 0, done: [], signature: randomBytes(64) },
    { kind: 'Tiles', block: hash, set: 1, tile: 0 },
  ]
  // Nobody holds this name, so the right answer has no state. It is asked once before the noise
  // and again after each kind of it; a relay that no longer answers fails here.
  const ordinary = async () => expect((await anna.lookup(0, claim.name)).state).toBeUndefined()
  await ordinary()
  const before = process.memoryUsage().rss
  const samples = queries.map((one) => encode(query, one))
  const key = await anna.stemKey(0)
  for (const sample of samples) {
    for (let i = 0; i < ASKED; i++) {
      const bad = hostile([sample])
      // The damaged query is sealed properly, so it is the query inside that is wrong and not the
      // cell. Calls are sent only below 6900 bytes; a push is spread over several cells and has no
      // such bound here. With 60 turns a sample gives 15 pushes.
      if (bad.length < 6900) await anna.sealed(STEM.call, sealCall(key, bad, 2).cell)
      if (i % 4 === 0) for (const cell of sealPush(key, bad, { receipt: false }).cells) await anna.sealed(STEM.push, cell)
    }
  }
  await ordinary()

  const opens = [encode(signersQuestion, { version: undefined, net: 1, form: 3, week: 1 }), encode(directoryQuestion, { version: undefined, net: 1, what: { kind: 'Book', hash } })]
  const { cell } = sealCall(key, samples[0]!, 2)
  for (let i = 0; i < 8 * ASKED; i++) {
    // The turns go round: signers, directory, then a type from 0 to 65534. The list is built anew
    // each turn, so roll() is drawn even when its number is not used. Either body may come under
    // either type.
    await anna.open([OPEN.signers, OPEN.directory, roll(0xffff)][i % 3]!, hostile(opens))
    await anna.raw(roll(6), hostile([gConcat(noise(8), cell)]))
  }
  await ordinary()

  const liar = await linkedLiar()
  const words: RegistryWord[] = [
    { kind: 'Stem', number: 1, cell }, { kind: 'Back', number: 1, body: hash },
    ...messages(hash).map((message): RegistryWord => ({ kind: 'Names', number: 1, body: writeMessage(message) })),
  ]
  for (const word of words) {
    const written = writeWord(word)
    for (let i = 0; i < ASKED; i++) {
      // The word itself holds, what is in it does not; or nothing does.
      const body = i % 2 && word.kind === 'Names' ? writeWord({ ...word, body: hostile([word.body]) }) : hostile([written])
      // Sent without waiting for an answer, each under an id of its own.
      liar.send(liar.nextId++, { kind: 'Link', body })
      // The only await in this loop. In a short run it comes once for each word, at i = 0, and the
      // other 59 frames follow in one burst.
      if (i % 100 === 0) await anna.head()
    }
  }
  await ordinary()
  // The link itself must outlast all of this.
  expect(liar.isOpen).toBe(true)
  liar.close()
  expect((process.memoryUsage().rss - before) / 2 ** 20).toBeLessThan(200)
}, 60_000 * ROUNDS)

/**
 * A function and not a list, because network is set only in beforeAll; it is called inside the
 * test, when that has run.
 */
const messages = (hash: Uint8Array): Message[] => [
  { kind: 'Vote', vote: { week: weekOf(network.now()), row: 1, id: hash, slot: network.now(), signature: randomBytes(64) } },
  { kind: 'Seal', seal: { week: weekOf(network.now()), row: 1, id: hash, signature: randomBytes(64) } },
  { kind: 'Propose', block: { header: readGenesis(network.genesis).block, entries: [hash] }, signature: randomBytes(64) },
  { kind: 'Entry', entry: randomBytes(1200) }, { kind: 'Shares', shares: [{ claim: hash, place: 0, share: hash }] }, { kind: 'Tail', from: 0, skip: 0 },
  { kind: 'StemKey' }, { kind: 'Records', mapKey: hash }, { kind: 'Requests', queue: hash.slice(16) }, { kind: 'Head' }, { kind: 'Turn', week: 1 },
  { kind: 'Row', group: 4 }, { kind: 'Buckets', buckets: [1, 2], from: 0 }, { kind: 'Names', mapKeys: [hash] }, { kind: 'Rest', from: 0 }, { kind: 'Book' }, { kind: 'Leaves', notes: 0, nullifiers: 0 },
]
