/*
 * Runs the exchange of pictures with one client playing both sides. A test puts on a picture or
 * takes a contact's tag, passes frames to avOnFrame, and reads the outcome from the contact, the
 * counters and the queue. Sending is replaced by a list, net.sent, and an optional net.carry that
 * can feed frames back in. Much of the work ends after timers, so results are often polled. The
 * memory of the exchange lives in its modules, so beforeEach empties it between tests.
 */
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { hex, unhex } from '../../base/bytes.ts'
import { device, memoryStore } from '../../base/device.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { waits } from '../../base/time.ts'
import { coreInit } from '../../core/index.ts'
import { unpad } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { loadFileBytes } from '../../store/index.ts'
import { blockContact } from '../flags.ts'
import { freshClient } from '../people.fixture.ts'
import { avOnTag } from './ask.ts'
import { packPicture, unpackPicture } from './frames.ts'
import { avOnFrame } from './joints.ts'
import { avForget, avStats, exchange, forgetAnswers } from './memory.ts'
import { avReviewDone, avSetHide, avSetMyBytes, avSetPolicy, avSetShare } from './own.ts'
import { avTagFor } from './rules.ts'

/** Every frame that was handed over, and what happens to it. */
const net = vi.hoisted(() => ({ sent: [] as Uint8Array[], carry: undefined as ((frame: Uint8Array) => void) | undefined }))
vi.mock('../../messaging/index.ts', async (original) => ({
  ...await original<object>(),
  broadcastPresence: async () => {},
  sendPresence: async () => {},
  sendFrame: async (_key: PeerKey, frame: Uint8Array) => {
    net.sent.push(frame)
    net.carry?.(frame)
    return true
  },
}))
vi.mock('../../net/index.ts', async (original) => ({ ...await original<object>(), anyReady: () => true }))
vi.mock('../../vault/index.ts', async (original) => ({ ...await original<object>(), saveAhead: async () => true }))

const KEY = 'ab'.repeat(32)
/**
 * What avTagFor gives for "no picture". It differs from undefined, which says nothing at all, and
 * as an incoming tag it withdraws a picture.
 */
const ZERO = new Uint8Array(8)
let anna: Contact

/** A still PNG as its header describes it. */
function picture(length = 5000, side = 256): Uint8Array {
  const png = new Uint8Array(length).fill(7)
  png.set([0x89, 0x50, 0x4e, 0x47, 13, 10, 26, 10, 0, 0, 0, 13, 0x49, 0x48, 0x44, 0x52, 0, 0, side >> 8, side & 255, 0, 0, side >> 8, side & 255])
  png.set([0, 0, 0, 8, 0x49, 0x44, 0x41, 0x54], 33)
  return png
}

beforeAll(async () => {
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  vi.stubGlobal('createImageBitmap', async () => ({ width: 256, height: 256, close() {} }))
  await coreInit()
})
beforeEach(() => {
  plugIndexedDB(new IDBFactory())
  device.plug(memoryStore())
  freshClient()
  avForget(KEY)
  forgetAnswers()
  Object.assign(avStats, { req: 0, served: 0, rxDone: 0, rxDrop: 0 })
  net.sent = []
  net.carry = undefined
  waits.scale = 0.001
  anna = { name: 'Anna', sign: unhex(KEY), dh: unhex(KEY), lastSeen: 0, unread: 0, messages: [], avOk: true }
  state.contacts[KEY] = anna
  state.sessions[KEY] = new Uint8Array(1)
})
afterEach(() => { waits.scale = 1 })

const inner = (frame: Uint8Array): Uint8Array => unpad(frame).subarray(1)
/** Both sides are this one client: what it sends to Anna comes back as hers. */
const loop = (): void => {
  // Comes back in a later turn, so that the sender finishes its call first, and as a copy that
  // shares no memory with the frame sent.
  net.carry = (frame) => void setTimeout(() => avOnFrame(KEY, inner(frame).slice()))
}
async function wear(bytes = picture()): Promise<Uint8Array> {
  await avSetMyBytes(bytes)
  // Without this the first picture stays under review and its tag is told to nobody.
  avReviewDone()
  return unhex(state.myAvatar!.tag)
}

test('a picture is asked for, leaves as four frames of one size whatever it weighs, and arrives unchanged', async () => {
  loop()
  for (const length of [100, 150_000]) {
    waits.scale = 0.0001 // Ten minutes lie between two requests to one person.
    net.sent = []
    const mine = picture(length)
    avOnTag(KEY, await wear(mine))
    await expect.poll(() => anna.avTag).toBe(state.myAvatar!.tag)
    // One request, then four pieces: 12 bytes of head and 40,000 of content, at 40,960 after
    // padding. By length, a picture of 100 bytes can't be told from one of 150,000.
    expect(net.sent.map((frame) => frame.length)).toEqual([128, 40_960, 40_960, 40_960, 40_960])
    expect(hex((await loadFileBytes(anna.avBlob!))!)).toBe(hex(mine))
    expect(anna.avMime).toBe('image/png')
  }
  expect(avStats).toEqual({ req: 2, served: 2, rxDone: 2, rxDrop: 0 })
})

test('nobody hears of a first picture before the person has seen who gets it', async () => {
  expect(avTagFor(KEY)).toEqual(ZERO)
  expect(await avSetMyBytes(picture())).toBe('first')
  // Undefined, not ZERO: while the review is open, contacts hear no news rather than that there is
  // no picture.
  expect(avTagFor(KEY)).toBeUndefined()
  avReviewDone()
  expect(hex(avTagFor(KEY)!)).toBe(state.myAvatar!.tag)
  expect(await avSetMyBytes(picture())).toBe('ok')
  expect(hex(avTagFor(KEY)!)).toBe(state.myAvatar!.tag)
})

test.each<[string, () => void]>([
  ['the person unticked', () => avSetShare(KEY, false)],
  ['who was never accepted', () => { anna.avOk = false }],
  ['who is ignored', () => blockContact(KEY)],
  ['who is a stranger', () => { anna.unknown = true }],
  ['who is a bot', () => { anna.bot = true }],
  ['who is one of nobody', () => avSetPolicy('nobody')],
  ['to whom an invisible person speaks', () => { state.selfStatus = 'invisible' }],
])('somebody %s is told of no picture, and gets none for asking', async (_who, change) => {
  // The picture is worn first, so the tag asked for is the right one and only the change can be
  // the cause of the refusal.
  const tag = await wear()
  change()
  expect(avTagFor(KEY)).toEqual(ZERO)
  avOnFrame(KEY, Uint8Array.of(16, 0, ...tag))
  expect(exchange._avSendQ).toEqual([])
})

test('of many requests one is answered, and none for a picture that was replaced', async () => {
  const tag = await wear()
  const ask = (): void => avOnFrame(KEY, Uint8Array.of(16, 0, ...tag))
  for (let i = 0; i < 5; i++) ask()
  await expect.poll(() => avStats.served).toBe(1)
  expect(net.sent).toHaveLength(4)
  await wear()
  ask()
  expect(exchange._avSendQ).toEqual([])
})

test('a picture stops on its way when the person hides it from the contact', async () => {
  const tag = await wear()
  // The first frame out mutes her, so the other three stay unsent, and the answer is taken off the
  // count again.
  net.carry = () => { anna.avMute = true }
  avOnFrame(KEY, Uint8Array.of(16, 0, ...tag))
  // It doesn't count.
  await expect.poll(() => [...exchange._avServed.values()]).toMatchObject([{ n: 0 }])
  expect([net.sent.length, avStats.served]).toEqual([1, 0])
})

const TAG = Uint8Array.of(1, 2, 3, 4, 5, 6, 7, 8)
/**
 * 16, 1, the tag of 8 bytes, index and count make the head of 12 bytes that readFrame expects; a
 * piece whose length isn't 40,012 in all is refused.
 */
const piece = (index: number, blob: Uint8Array, count = 4): Uint8Array =>
  Uint8Array.of(16, 1, ...TAG, index, count, ...blob.subarray(index * 40_000, (index + 1) * 40_000))
const give = (blob: Uint8Array, order = [0, 1, 2, 3]): void => order.forEach((index) => avOnFrame(KEY, piece(index, blob)))

test('pieces that nobody asked for, of a wrong form, or with something behind the picture are dropped', async () => {
  const blob = packPicture(picture(), 'image/png')
  give(blob)
  expect(avStats.rxDrop).toBe(4) // She never told of it.
  avOnTag(KEY, TAG)
  // Four more drops: a piece one byte short, a count of 3, an unknown kind and a request one byte
  // too long.
  avOnFrame(KEY, piece(0, blob).subarray(1))
  avOnFrame(KEY, piece(0, blob, 3))
  avOnFrame(KEY, Uint8Array.of(16, 2, ...TAG))
  avOnFrame(KEY, Uint8Array.of(16, 0, ...TAG, 0))
  expect(avStats.rxDrop).toBe(8)
  const hiding = blob.slice()
  // The picture of 5000 bytes ends at 5005, so the last byte of the blob has to be zero. The
  // pieces are fine one by one, and only the whole picture is dropped: one more, not four.
  hiding[159_999] = 1
  give(hiding)
  await expect.poll(() => avStats.rxDrop).toBe(9)
  expect(anna.avBlob).toBeUndefined()
  // Five frames but three different pieces: a repeated one must not count towards the four. Their
  // order is free.
  give(blob, [2, 2, 0, 3, 2])
  expect(anna.avBlob).toBeUndefined()
  give(blob, [1])
  await expect.poll(() => anna.avTag).toBe(hex(TAG))
})

test('a picture has between 64 and 153,600 bytes', () => {
  const fits = [63, 64, 153_600, 153_601].map((length) => {
    const blob = packPicture(new Uint8Array(10), 'image/png')
    // Overwrites the stated length only; all bytes behind it are zero, so nothing but the limits
    // decides.
    new DataView(blob.buffer).setUint32(0, length, true)
    return !!unpackPicture([blob])
  })
  expect(fits).toEqual([false, true, true, false])
})

test('a withdrawn picture and that of somebody ignored are gone from the device; a hidden one is kept until there is a new one', async () => {
  const take = async (): Promise<string> => {
    avOnTag(KEY, TAG)
    give(packPicture(picture(), 'image/png'))
    await expect.poll(() => anna.avBlob).toBeDefined()
    return anna.avBlob!
  }
  const gone = (id: string) => expect.poll(() => loadFileBytes(id)).toBeNull()

  const withdrawn = await take()
  avOnTag(KEY, ZERO)
  expect(anna.avBlob).toBeUndefined()
  await gone(withdrawn)

  const hidden = await take()
  avSetHide(KEY, true)
  expect(anna.avBlob).toBe(hidden)
  // Hiding deleted nothing; the next tag does, even before its pieces come.
  avOnTag(KEY, Uint8Array.of(9, ...TAG.subarray(1)))
  await gone(hidden)
  avSetHide(KEY, false)

  const ignored = await take()
  blockContact(KEY)
  expect(anna.avTag).toBeUndefined()
  await gone(ignored)
})

test('who changes their picture all the time has four of them stored, and a fifth only later', async () => {
  // At the shrunk time the budget would fill up again while the test runs, and the fifth would be
  // let in.
  waits.scale = 1
  for (let version = 1; version <= 5; version++) {
    TAG[0] = version
    avOnTag(KEY, TAG)
    give(packPicture(picture(), 'image/png'))
    if (version < 5) await expect.poll(() => anna.avTag).toBe(hex(TAG))
  }
  expect(avStats).toMatchObject({ rxDone: 4, rxDrop: 1 })
  avForget(KEY) // Its timers would outlive the test.
})
