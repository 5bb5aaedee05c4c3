import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { clearState, state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { memory } from '../memory.ts'
import { botCheckBeforeSend, kickBotProbe } from './bots.ts'
import { showPendingMe } from './outbox.ts'
import { sendTo } from './send.ts'

const BOT = 'b'.repeat(64)
const MINUTE = 60_000
/** What the directory shows: nothing for a bundle that the bot did not sign. */
let shown: { peerPq: Uint8Array; peerPqGen: number; prekeyId: number; oneTimeId: undefined } | null
let directory: boolean
let reading: boolean
let bot: Contact

vi.mock('../../net/index.ts', async (load) => ({
  ...(await load<object>()),
  anyReady: () => directory,
  fetchBundleAny: async () => ({ bundle: new Uint8Array(1), reached: true }),
}))
vi.mock('../session/peer-keys.ts', async (load) => ({ ...(await load<object>()), readBundle: () => shown }))
vi.mock('../../vault/role.ts', async (load) => ({ ...(await load<object>()), amSecondary: () => reading }))

beforeEach(() => {
  vi.useFakeTimers()
  clearState()
  for (const part of [memory.botProbeAt, memory.botSentAt, memory.txStall]) part.clear()
  directory = true
  reading = false
  bot = {
    name: 'Bot', bot: true, botSessionGen: 12, sign: new Uint8Array(32), dh: new Uint8Array(32), lastSeen: 0, unread: 0, messages: [],
  }
  state.contacts[BOT] = bot
  state.sessions[BOT] = Uint8Array.of(1)
})
afterEach(() => vi.useRealTimers())
const kept = (): boolean => !!state.sessions[BOT]

test.each<[string, number | null, Partial<Contact>, boolean, number]>([
  ['the same prekey', 12, {}, true, 12],
  ['an older one, as a replay would', 11, {}, true, 12],
  ['a newer one', 13, {}, false, 13],
  ['a newer one that the bot did not sign', null, {}, true, 12],
  ['its first one, which there is nothing to compare with', 13, { botSessionGen: 0 }, true, 13],
  ['a newer one of a person, who renews it every week', 13, { bot: false }, true, 12],
])('only a proven restart of a bot ends its session: the directory shows %s', async (_case, prekeyId, more, keeps, known) => {
  shown = prekeyId === null ? null : { peerPq: Uint8Array.of(1), peerPqGen: 1, prekeyId, oneTimeId: undefined }
  Object.assign(bot, more)
  await kickBotProbe(BOT)
  expect([kept(), bot.botSessionGen, bot.messages.length]).toEqual([keeps, known, keeps ? 0 : 1])
})

test('a tab that only reads leaves the session to the one that writes', async () => {
  shown = { peerPq: new Uint8Array(), peerPqGen: 0, prekeyId: 13, oneTimeId: undefined }
  reading = true
  await kickBotProbe(BOT)
  expect([kept(), bot.messages]).toEqual([true, []])
})

test.each([
  ['a minute of silence of a bot that answered before', true, 61_000, false],
  ['less than a minute', true, 59_000, true],
  ['silence of a bot that never answered', false, 10 * MINUTE, true],
])('without a directory, a restart is guessed from %s', async (_case, botEverIn, silence, keeps) => {
  directory = false
  bot.botEverIn = botEverIn
  memory.botSentAt.set(BOT, Date.now() - silence)
  await botCheckBeforeSend(BOT)
  expect(kept()).toBe(keeps)
})

test('a text to a bot that was deleted while its session was looked after never goes out', async () => {
  directory = false // No relay at all: a text waits then.
  const id = showPendingMe(BOT, 'secret', 0, false, null)
  const sent = sendTo(BOT, 'secret', 0, id, null)
  bot.messages.length = 0
  await sent
  expect([state.outbox, state.outFrames[BOT]]).toEqual([[], undefined])
})
