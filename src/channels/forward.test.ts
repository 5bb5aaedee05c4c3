/*
 * Plays both ends of a passed-on channel post in one process. The replaced sendFrame collects
 * frames in the shared wire object; a test then empties Anna's chat and hands a frame to
 * handleChannelForward, so the same contact serves first as receiver and then as sender. Channels
 * are real and publish to the houses opened before each test, so passedOn has to drain the outbox
 * before it forwards. Storage, state and run flags start anew each time, and some tests swap the
 * database midway to imitate a full disk or a moved account.
 */
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openHouses } from '../../test/houses.ts'
import { plugIndexedDB } from '../base/indexed.ts'
import { coreInit, randomBytes } from '../core/index.ts'
import { flushOutboxSoon, resetCounters, type FrameTags } from '../messaging/index.ts'
import { clearRun, run } from '../state/run.ts'
import { clearState, state } from '../state/state.ts'
import type { ChannelRecord, Contact, OutFrame } from '../state/types.ts'
import { activeDownloads, gcFiles, loadFileWhole, setApart, wholeFrame } from '../store/index.ts'
import { readForward, writeForward } from './forward.ts'
import { createChannel, flushChannelOutboxes, forwardChannelPost, handleChannelForward, pollChannels, sendPost, subscribeCard, takeLatePictures } from './index.ts'

// Every test here founds channels: what relays ask for that is tested with the feeds.
vi.mock('../wire/work.ts', async (real) => ({ ...(await real<object>()), FEED_WORK_BITS: 8 }))
/**
 * Mock factories are lifted above the imports, so what they share with the tests has to be hoisted
 * too; an ordinary const would not be initialised yet.
 */
const wire = vi.hoisted(() => ({ sent: [] as Uint8Array[], tags: {} as FrameTags, saved: [] as unknown[], refuses: false }))
vi.mock('../vault/index.ts', async (real) => ({
  ...(await real<object>()), amSecondary: () => false, save() {}, saveSoft() {}, saveAhead: async () => true, vaultDurable: async () => true,
}))
vi.mock('../messaging/index.ts', async (real) => ({
  ...(await real<object>()), established: () => true, wirePlain: (frame: Uint8Array) => frame,
  // Records the tags even when it refuses. A refusal sets run.saveWedged and returns false in one
  // expression.
  async sendFrame(peer: string, frame: Uint8Array, tags: FrameTags) {
    wire.tags = tags
    // The disk became full while this waited for its turn.
    if (wire.refuses) return !(run.saveWedged = true)
    // A deep copy of the chat at the moment the frame leaves, so that later changes to the
    // messages can't make a late entry look like an early one.
    wire.saved = structuredClone(state.contacts[peer]!.messages)
    // push returns the new length, which is at least 1 here, so this is true.
    return !!wire.sent.push(frame)
  },
}))

beforeAll(async () => {
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  await coreInit()
})
const ANNA = 'a'.repeat(64)
let anna: Contact
let c: ChannelRecord
let end: () => Promise<void>
beforeEach(async () => {
  plugIndexedDB(new IDBFactory())
  clearState()
  clearRun()
  ;({ end } = await openHouses(2))
  Object.assign(wire, { sent: [], saved: [], refuses: false })
  anna = { sign: new Uint8Array(32), dh: new Uint8Array(32), name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
  state.contacts[ANNA] = anna
  createChannel('News')
  // The record itself and not a copy: tests still reach its id and card through it after they have
  // emptied state.channels.
  c = Object.values(state.channels)[0]!
})
afterEach(() => end())

const photo = randomBytes(9000)
/**
 * Publishes posts 0 and 1, waits until nothing is queued for the relays, then forwards post 1, the
 * one with the picture. The flush is repeated inside waitFor because one pass need not empty the
 * queue. Returns the first frame sent.
 */
async function passedOn(): Promise<Uint8Array> {
  await sendPost(c.id, 'Secret plans')
  await sendPost(c.id, 'Look', [{ bytes: new Blob([photo as BlobPart]), name: 'a.webp', mime: 'image/webp' }])
  await vi.waitFor(async () => {
    await flushChannelOutboxes()
    expect(state._outqTotal).toBe(0)
  }, 20_000)
  expect(await forwardChannelPost(c.id, 1, ANNA)).toBe(true)
  return wire.sent[0]!
}

test('a post is passed on with its picture, and leads its reader to the channel', async () => {
  const frame = await passedOn()
  expect(anna.messages).toMatchObject([{ who: 'me', text: 'Look', fwd: { feedId: c.id, mine: true } }])
  // From here on the state is the reader's: no message, and no channel from which the name or
  // picture could be taken.
  anna.messages = []
  state.channels = {}
  await handleChannelForward(ANNA, frame)
  const [m] = anna.messages
  expect(m).toMatchObject({ who: 'them', text: 'Look', fwd: { feedId: c.id, name: 'News', sub: true, signPub: c.pub } })
  expect(await loadFileWhole(m!.media![0]!.blobId!)).toEqual(photo)
  // Receiving a forward doesn't subscribe the reader; only the card in the next line does.
  expect(state.channels).toEqual({})
  expect(subscribeCard(m!.fwd!.card!)).toEqual({ id: c.id })
})

test('a passed-on post for whose picture there was no room shows it once there is some', async () => {
  const frame = await passedOn()
  anna.messages = []
  // Every attempt to open the database now throws, so the message arrives but its picture can't be
  // stored.
  plugIndexedDB({ open: () => { throw new Error('full') } } as unknown as IDBFactory)
  await handleChannelForward(ANNA, frame)
  const [m] = anna.messages
  // The first attempt still meets the broken storage and must leave the picture pending; the
  // second, with a working database, stores it and removes the late mark.
  await takeLatePictures(m!)
  expect(m!.media![0]!.blobId).toBe(null)
  plugIndexedDB(new IDBFactory())
  await takeLatePictures(m!)
  expect([await loadFileWhole(m!.media![0]!.blobId!), m!.fwd!.late]).toEqual([photo, undefined])
})

test('a post whose session was lost goes again, and stands once at its reader; passed on twice it stands there twice', async () => {
  const frame = await passedOn()
  anna.sync = true
  const { bell: _, ...tags } = wire.tags
  // Lists the frame as sent but unsettled, which is what resetCounters turns back into an outbox
  // entry.
  state.outFrames[ANNA] = [{ k2: '00', ...tags, n: 1, t: 1 } as OutFrame]
  resetCounters(ANNA)
  const p = state.outbox[0]!.p!
  // Every save writes the record: it only names the picture.
  expect(p.length).toBeLessThan(100)
  activeDownloads.clear()
  run._stateLoaded = true
  // The collector runs while only the outbox entry names the stored frame. If it didn't count that
  // as a use, the bytes would be gone before the second sending.
  await gcFiles()
  const again = (await wholeFrame(p)) as Uint8Array
  expect(again).toEqual(frame)
  await forwardChannelPost(c.id, 1, ANNA)
  anna.messages = []
  // Three arrivals, two messages: the repeat of the first frame is recognised, while the second
  // forwarding of the same post counts as new.
  for (const sent of [frame, again, wire.sent[1]!]) await handleChannelForward(ANNA, sent)
  expect(anna.messages.map(({ text }) => text)).toEqual(['Look', 'Look'])
})

test('a post whose bytes stayed behind when the account moved holds up no text, and the person hears that it did not arrive', async () => {
  const p = await setApart(photo)
  state.outbox = [{ key: ANNA, ctrl: 'frame', p, ts: Date.now() }]
  // The outbox entry still names the bytes set apart, but the new database doesn't hold them.
  plugIndexedDB(new IDBFactory())
  flushOutboxSoon()
  await vi.waitFor(() => expect([state.outbox, anna.messages]).toMatchObject([[], [{ who: 'sys' }]]))
})

test('a post that is passed on in a chat whose messages disappear does so on both sides', async () => {
  anna.disappearTtl = 2
  const frame = await passedOn()
  const [sent] = anna.messages.splice(0)
  // The reader's own setting is off, so the 60 seconds found there can only have come with the
  // frame.
  anna.disappearTtl = 0
  await handleChannelForward(ANNA, frame)
  expect([!!sent!.expiry, sent!.ttlMs, anna.messages[0]!.ttlMs]).toEqual([true, 60_000, 60_000])
})

test('a post that is passed on after the chat was cleared for both follows that request, which would take it along', async () => {
  state.sessions[ANNA] = Uint8Array.of(1)
  const clearing = '0b00'
  // A request already waiting in the outbox. The forward must queue behind it even though
  // sendFrame would accept it at once.
  state.outbox = [{ key: ANNA, ctrl: 'frame', p: clearing, ts: 1, id: 'cf:0b00' }]
  await sendPost(c.id, 'Secret plans')
  await vi.waitFor(async () => {
    await flushChannelOutboxes()
    expect(state._outqTotal).toBe(0)
  }, 20_000)
  expect(await forwardChannelPost(c.id, 0, ANNA)).toBe(true)
  // Nothing was sent, the message stands in the chat, and the queue keeps its order. Four hex
  // digits are two bytes: 0801 is how a forward frame begins.
  expect([wire.sent, anna.messages.length, state.outbox.map(({ p }) => p!.slice(0, 4))]).toEqual([[], 1, [clearing, '0801']])
})

test('a post that leaves stands in the chat after a power cut too, and one that does not stands nowhere', async () => {
  await passedOn()
  // The copy was taken inside sendFrame, so the message was in the chat before its frame left.
  expect(wire.saved).toMatchObject([{ text: 'Look', fwd: { mine: true } }])
  wire.refuses = true
  // The one message is that of passedOn; the refused forward has added none.
  expect([await forwardChannelPost(c.id, 1, ANNA), anna.messages.length]).toEqual([false, 1])
})

test('nobody puts words into a channel’s mouth, and damaged frames leave no trace', async () => {
  const frame = await passedOn()
  const whole = readForward(frame)!
  // Flips the lowest bit of one byte in a copy, so the frame taken apart above stays intact for
  // the next case.
  const changed = (bytes: Uint8Array, at: number): Uint8Array => bytes.with(at, bytes.at(at)! ^ 1)
  const other = { ...c }
  createChannel('Others')
  const card = Object.values(state.channels).find(({ id }) => id !== other.id)!.card
  anna.messages = []
  const bad: [string, Uint8Array][] = [
    ['a later version', frame.with(1, 2)],
    ['an end inside the item', frame.subarray(0, -10)],
    ['no address', Uint8Array.of(8, 1, 0, 0, ...frame.subarray(4))],
    ['other words', writeForward({ ...whole, item: changed(whole.item, whole.item.length - 70) })],
    ['the key of another post', writeForward({ ...whole, key: changed(whole.key, 0) })],
    ['another channel', writeForward({ ...whole, card })],
  ]
  for (const [what, data] of bad) {
    await handleChannelForward(ANNA, data)
    // The chat must be empty after each case, and the label tells which one left something behind.
    expect(anna.messages, what).toEqual([])
  }
  // The good frame with one byte more is accepted, which also shows that the cases above failed
  // through their damage and not through the setup.
  await handleChannelForward(ANNA, Uint8Array.of(...frame, 7))
  expect(anna.messages).toHaveLength(1)
})

// The mark U+202E makes what follows run right to left, so "fdp.exe" after it would be read as
// "exe.pdf". A space takes its place and the true ending shows.
test.each([
  ['shows the ending that it has, whatever marks its channel put into its name', 'plan\u202efdp.exe', 'plan fdp.exe'],
  ['without a name gets none that only some can read', '', ''],
])('a file %s', async (_what, name, shown) => {
  await sendPost(c.id, '', [{ bytes: new Blob(['MZ']), name, mime: 'text/plain' }])
  await vi.waitFor(async () => {
    await flushChannelOutboxes()
    expect(state._outqTotal).toBe(0)
  }, 20_000)
  const [post] = c.posts
  expect(await forwardChannelPost(c.id, post!.i, ANNA)).toBe(true)
  anna.messages = []
  await handleChannelForward(ANNA, wire.sent[0]!)
  // With the record gone, the subscription and the poll fetch the post anew, so the name is
  // checked on both ways to a reader: by forward and from the relays.
  state.channels = {}
  subscribeCard(c.card)
  await pollChannels()
  expect([anna.messages[0]!.media![0]!.name, state.channels[c.id]!.posts[0]!.media[0]!.name]).toEqual([shown, shown])
})

test('a stranger gets nothing', async () => {
  await passedOn()
  anna.unknown = true
  expect(await forwardChannelPost(c.id, 1, ANNA)).toBe(false)
  // The single frame is the one from passedOn, sent before Anna was marked unknown.
  expect(wire.sent).toHaveLength(1)
})
