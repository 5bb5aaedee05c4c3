/*
 * Plays whole conversations between made-up people, from the ratchet alone up to finished
 * requests. A session is a byte string: encrypting or decrypting returns the next state, which has
 * to replace the old one before the next frame, and tests that hold on to an old state do so on
 * purpose. `write` and `read` carry that state along in the person, while the tests that call
 * `session_encrypt` and `session_decrypt` store it themselves. The delivery switch is shared by
 * the whole module, so it is set again before each test.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { NOTHING } from '../base/bytes.ts'
import { seeded } from '../../test/seeded.ts'
import { Account } from './accounts.ts'
import { FRAME_EXT_LENGTH, readContent, writeContent } from './contents.ts'
import { env_message, env_peek } from './envelopes.ts'
import {
  accept, acquainted, envelopeOf, initiate, NOW, person, read, write, type Person,
} from './people.fixture.ts'
import { rotate_spk_force } from './prekeys.ts'
import { seal, unseal } from './seal.ts'
import {
  session_clear_skipped, session_decrypt, session_encrypt, session_recv_mailbox, session_seed, session_sid, set_delivery_v2,
} from './sessions.ts'
import { coreInit } from './start.ts'

/**
 * Zeros fill the text up to `size`, so texts of different names have one length and sizes can be
 * compared. A name longer than `size` makes `set` throw.
 */
function text(name: string, size = 128): Uint8Array {
  const padded = new Uint8Array(size)
  padded.set(new TextEncoder().encode(name))
  return padded
}

beforeAll(() => coreInit())
// Some tests below switch this off and do not switch it back.
beforeEach(() => set_delivery_v2(true))

// The number at the end is the time limit in milliseconds, raised for the 2,000 frames.
test('1,000 frames each way, shuffled, some lost, all repeated: each text opens once, for its receiver', () => seeded((chance) => {
  const [a, b] = acquainted()
  const stranger = person()
  // Most of the time goes into the outer seal, which knows nothing of the order of frames: one in twenty wears it.
  const ratchetOnly = (from: Person, body: Uint8Array) => {
    const { data, session } = session_encrypt(from.session, body)
    from.session = session
    return data
  }
  const throughEnvelope = (from: Person, to: Person, body: Uint8Array) => {
    // A third person must not get through the outer seal. What the receiver takes out of it is the
    // same kind of message that `ratchetOnly` returns, so both sorts can wait in one list.
    const envelope = envelopeOf(write(from, body).request)
    expect(() => env_peek(stranger.account, envelope)).toThrow()
    return env_message(to.account, envelope).message
  }
  const expected: string[] = []
  const opened: string[] = []
  const waiting: { to: Person; name: string; message: Uint8Array }[] = []
  const repeats: typeof waiting = []
  const writeNext = (side: { from: Person; to: Person; written: number }) => {
    const { from, to } = side
    const name = `${from === a ? 'a' : 'b'}${side.written++}`
    // In the middle of the conversation each side rotates its account once, and nothing here tells
    // the peer. Envelopes sealed to what the peer knew before must still open.
    if (side.written === 500) from.account = rotate_spk_force(from.account, NOW, 0).account
    const message = side.written % 20 ? ratchetOnly(from, text(name)) : throughEnvelope(from, to, text(name))
    // Dropped only after sealing: the writer's state has moved on, so the receiver meets a gap it
    // has to step over. About one frame in 50 goes this way and is not expected later.
    if (chance.below(50) === 0) return // lost
    expected.push(name)
    waiting.push({ to, name, message })
  }
  const openAny = () => {
    // Takes a frame from anywhere in the list, so one may be overtaken by many written after it.
    // The list must not be empty here; the loop below sees to that.
    const [frame] = waiting.splice(chance.below(waiting.length), 1)
    const { data, session } = session_decrypt(frame!.to.session, frame!.message)
    frame!.to.session = session
    expect(data).toEqual(text(frame!.name))
    // Tried on the state that has just opened the frame: its key must be gone at once, not only
    // after further frames.
    expect(() => session_decrypt(session, frame!.message)).toThrow()
    opened.push(frame!.name)
    if (chance.below(10) === 0) repeats.push(frame!)
  }

  const sides = [{ from: a, to: b, written: 0 }, { from: b, to: a, written: 0 }]
  // Goes on until both sides have written 1,000 frames and nothing waits. A turn writes up to 29
  // and opens up to 19, so on average a backlog builds up while there is still something to write,
  // and is drained afterwards.
  while (sides.some(({ written }) => written < 1000) || waiting.length) {
    const side = sides[chance.below(2)]!
    for (let burst = chance.below(30); burst && side.written < 1000; burst--) writeNext(side)
    for (let burst = chance.below(20); burst && waiting.length; burst--) openAny()
  }
  // Sorted lists are equal only if no text is missing and none came twice.
  expect(opened.sort()).toEqual(expected.sort())
  // Long afterwards too, when the conversation has turned many times.
  for (const { to, message } of repeats) expect(() => session_decrypt(to.session, message)).toThrow()
  // The refused repeats must not have hurt the state: a new frame still goes all the way through
  // request, envelope and ratchet.
  expect(read(b, envelopeOf(write(a, text('last')).request))).toEqual(text('last'))
}), 20_000)

describe('order', () => {
  test.each([
    ['as they come', [0, 1, 2, 3, 4, 5]],
    ['shuffled', [3, 5, 2, 4, 1, 0]],
    ['backwards', [5, 4, 3, 2, 1, 0]],
  ])('six frames open %s, and none twice', (_name, order) => {
    const [a, b] = acquainted()
    // Frames are written from 0 to 5 in every case; `order` decides only how they are read. In the
    // shuffled case reading 3 first leaves the keys of 0, 1 and 2 to be kept for later.
    const frames = order.map((_, i) => envelopeOf(write(a, text(`${i}`)).request))
    for (const i of order) expect(read(b, frames[i]!)).toEqual(text(`${i}`))
    for (const frame of frames) expect(() => read(b, frame)).toThrow()
    expect(read(b, envelopeOf(write(a, text('6')).request))).toEqual(text('6'))
  })

  test('after a long absence the newest frame opens first and those that still come open behind it', () => {
    const [a, b] = acquainted()
    const messages: Uint8Array[] = []
    for (let i = 0; i < 4100; i++) {
      const { data, session } = session_encrypt(a.session, text(`${i}`))
      a.session = session
      messages.push(data)
    }
    const open = (i: number) => {
      const { data, session } = session_decrypt(b.session, messages[i]!)
      b.session = session
      return data
    }
    // Opening the last frame first steps over 4,099 others. Frame 2100 must still open, so at
    // least the 1,999 keys from 2100 to 4098 are kept, while the oldest are given up. The length
    // checked below keeps the stored state bounded, however long the absence.
    expect(open(4099)).toEqual(text('4099'))
    expect(open(2100)).toEqual(text('2100'))
    expect(() => open(0)).toThrow() // its key gave way to newer ones
    expect(b.session.length).toBeLessThan(73_000)
  })

  test('dropping the skipped keys gives up the frames still missing, and only those', () => {
    const [a, b] = acquainted()
    // Written in this order, so reading the second frame puts the key of the first aside, and
    // clearing then drops exactly that key.
    const [late, now] = ['late', 'now'].map((name) => envelopeOf(write(a, text(name)).request))
    read(b, now!)
    b.session = session_clear_skipped(b.session)
    expect(() => read(b, late!)).toThrow()
    expect(read(b, envelopeOf(write(a, text('next')).request))).toEqual(text('next'))
  })
})

describe('an old state put back', () => {
  test('a reader goes on with what comes next', () => {
    const [a, b] = acquainted()
    // This state is from before the three frames. To it they are merely missing, and it steps over
    // them to reach the fourth.
    const old = b.session.slice()
    for (const name of ['1', '2', '3']) read(b, envelopeOf(write(a, text(name)).request))
    b.session = old
    expect(read(b, envelopeOf(write(a, text('4')).request))).toEqual(text('4'))
  })

  test('a writer who seals twice from one state shows nothing of either text, and the second opens nowhere', () => {
    const [a, b] = acquainted()
    const old = a.session.slice()
    const [first, second] = ['first', 'other'].map((name) => session_encrypt(old, text(name)).data)
    // Encrypting leaves the state it is given untouched, which is why sealing twice from one state
    // is possible at all.
    expect(a.session).toEqual(old)
    const { session } = session_decrypt(b.session, first!)
    expect(() => session_decrypt(session, second!)).toThrow()
    // Under one key and nonce, what differs between the sealed bytes would be what differs between the texts.
    const sealed = (message: Uint8Array) => message.subarray(message.length - 16 - 128, -16)
    // Both names have five letters and differ in each, so the padded texts share 123 of 128 bytes,
    // and one key and nonce would leave at least those 123 equal in the sealed part. Unrelated
    // bytes agree in 128/256, or half a byte, on average; 20 leaves ample room for chance.
    const equal = sealed(first!).filter((byte, i) => byte === sealed(second!)[i]).length
    expect(equal).toBeLessThan(20)
  })
})

test('when both begin at once, both sessions work, each with an id of its own', () => {
  const [a, b] = [person(), person()]
  const [toB, toA] = [initiate(a, b, text('from a')), initiate(b, a, text('from b'))]
  // Copies made before `accept` puts the other's session in place of one's own. `second` and
  // `third` keep the sessions that a and b began, while a and b go on with those they accepted. So
  // `second` talks with b, and a with `third`.
  const [second, third] = [{ ...a }, { ...b }]
  expect(accept(b, envelopeOf(toB.request))).toEqual(text('from a'))
  expect(accept(a, envelopeOf(toA.request))).toEqual(text('from b'))
  for (const [left, right] of [[second, b], [a, third]] as const) {
    expect(session_sid(left.session)).toEqual(session_sid(right.session))
    expect(read(right, envelopeOf(write(left, text('there')).request))).toEqual(text('there'))
    expect(read(left, envelopeOf(write(right, text('back')).request))).toEqual(text('back'))
  }
  expect(session_sid(a.session)).not.toEqual(session_sid(b.session))
  expect(session_seed(a.session)).not.toEqual(session_seed(b.session))
})

// A key learned at 0 is long stale and gives a classical seal, one learned at `NOW` a hybrid one.
// The hybrid is 1,092 bytes longer in both forms (1596 - 504 and 1483 - 391): 4 for the generation
// and 1,088 for the ciphertext.
describe('what a relay sees of a frame', () => {
  // With the 4-byte request id these fit the padding classes of 512 and 2,048 bytes.
  test.each([
    ['classical mail', true, 0, 128, 504],
    ['hybrid mail', true, NOW, 128, 1596],
    ['hybrid mail with a longer text', true, NOW, 512, 1980],
    ['a classical deposit of the first form', false, 0, 128, 391],
    ['a hybrid deposit of the first form', false, NOW, 128, 1483],
  ])('%s has one size, whatever its records and its bell', (_name, mail, learned, size, length) => {
    set_delivery_v2(mail)
    const [a] = acquainted()
    // No records, 10 bytes, 71 bytes, or a bell: if one of these changed the length, the relay
    // could tell such frames apart.
    const sizes = [{}, { ext: new Uint8Array(10) }, { ext: new Uint8Array(71).fill(9) }, { bell: new Uint8Array(32) }]
      .map((options) => write(a, text('', size), { learned, ...options }).request.length)
    expect(sizes).toEqual([length, length, length, length])
  })

  test('the switch decides the request and whether the vault gets a kit', () => {
    const [a] = acquainted()
    const mail = write(a, text(''))
    set_delivery_v2(false)
    const deposit = write(a, text(''))
    // The first byte differs between the two requests, 34 for mail and 4 for a deposit. Only mail
    // brings a kit; for a deposit it is empty.
    expect([mail.request[0], mail.kit2.length > 0, deposit.request[0], deposit.kit2.length]).toEqual([34, true, 4, 0])
  })

  test('a frame lies where its receiver looks for it', () => {
    const [a, b] = acquainted()
    write(a, text('0'))
    const { request } = write(a, text('1'))
    // The first 16 bytes of an envelope are its box id. The receiver derives the same id from its
    // own session, both identity keys and the counter, here 1 for the second frame.
    expect(envelopeOf(request).slice(0, 16)).toEqual(session_recv_mailbox(b.session, a.sign, b.sign, 1))
  })
})

test('a damaged key of the peer is refused: a frame sealed with it would lie where nobody looks', () => {
  const [a, b] = acquainted()
  const session = a.session.slice()
  const peer = a.peer!
  // One byte is cut from one key at a time, so each of the three lengths has to be checked by
  // itself.
  for (const damage of [{ sign: peer.sign.subarray(1) }, { dh: peer.dh.subarray(1) }, { pq: peer.pq.subarray(1) }]) {
    expect(() => write({ ...a, peer: { ...peer, ...damage } }, text(''))).toThrow(RangeError)
  }
  expect(() => session_recv_mailbox(b.session, a.sign.subarray(1), b.sign, 0)).toThrow(RangeError)
  // The copies handed to `write` share these session bytes with a, so this would show a change
  // made in place before the refusal.
  expect(a.session).toEqual(session)
})

const DAY = 86_400_000
// Six days are 518,400,000 ms, and the age must be below that. One millisecond less is hybrid,
// exactly six days is not, and a negative age of -1,000 counts as stale. The text arrives in
// either form; only the seal differs.
test.each([
  ['one millisecond before six days', NOW - 6 * DAY + 1, true],
  ['after six days', NOW - 6 * DAY, false],
  ['from the future', NOW + 1000, false],
])('a post-quantum key learned %s', (_name, learned, hybrid) => {
  const [a, b] = acquainted()
  const sent = write(a, text('text'), { learned })
  expect(sent.usedHybrid).toBe(hybrid)
  expect(read(b, envelopeOf(sent.request))).toEqual(text('text'))
  // Without a key to seal to, even a fresh date gives a classical seal.
  expect(write(a, text(''), { learned, pq: NOTHING }).usedHybrid).toBe(false)
})

test('my post-quantum key rides along only together with its generation; the records come out padded to 72 bytes', () => {
  const [a, b] = acquainted()
  const key = new Uint8Array(1184).fill(7)
  const ext = Uint8Array.of(8, 0)
  const sent = write(a, text(''), { refresh: { gen: 5, key }, ext })
  const got = env_message(b.account, envelopeOf(sent.request))
  expect([sent.refreshed, got.refreshGen, got.refreshKey, got.ext.length]).toEqual([true, 5, key, FRAME_EXT_LENGTH])
  expect(got.ext.subarray(0, 2)).toEqual(ext)
  // An empty key or generation 0 counts as no refresh. The frame is still sent, just without the
  // key, and `refreshed` tells the writer so.
  for (const refresh of [{ gen: 5, key: NOTHING }, { gen: 0, key }]) {
    const without = write(a, text(''), { refresh })
    expect([without.refreshed, env_message(b.account, envelopeOf(without.request)).refreshKey.length]).toEqual([false, 0])
  }
})

test('who can open the seal and not the frame changes nothing beside it, and lays it in no other box', () => {
  const [a, b] = acquainted()
  const [first, second] = [write(a, text('first'), { ext: Uint8Array.of(1, 1, 7) }), write(a, text('second'))]
  const boxes = [0, 1].map((n) => session_recv_mailbox(b.session, a.sign, b.sign, n))
  const envelope = envelopeOf(first.request)
  const inside = readContent(unseal(new Account(b.account), envelope).content)
  // Seals the opened content anew with b's agreement key, as anybody who knows that key could. The
  // ratchet message inside stays as a wrote it; only the box or what lies beside the message
  // changes.
  const again = (box: Uint8Array, change = {}) =>
    seal(box, writeContent({ ...inside, ...change } as typeof inside), { dh: a.peer!.dh, pq: NOTHING, pqGeneration: 0 })
  // Other records, a key that a never sent, and the box of the next frame: the ratchet message is
  // bound to these, so the frame must not open although the seal does.
  const forged = [
    again(boxes[0]!, { ext: new Uint8Array(FRAME_EXT_LENGTH) }),
    again(boxes[0]!, { refresh: { generation: 9, key: new Uint8Array(1184) } }),
    again(boxes[1]!),
  ]
  for (const bad of forged) expect(() => read(b, bad)).toThrow()
  // Sealed anew but unchanged and in its own box, the frame opens. So it was the changes that were
  // refused, and the three failed attempts did not use up its key.
  expect(read(b, again(boxes[0]!))).toEqual(text('first'))
  expect(read(b, envelopeOf(second.request))).toEqual(text('second'))
})
