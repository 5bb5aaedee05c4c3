import { beforeEach, expect, test } from 'vitest'
import { damaged, seeded } from '../../test/seeded.ts'
import { gConcat, unhex } from '../base/bytes.ts'
import { now } from '../base/time.ts'
import { state } from '../state/state.ts'
import type { Contact, GroupRecord, Message } from '../state/types.ts'
import {
  gAddEligible, gDelFrame, gMediaFrame, gMembFrames, gMsgFrame, gOverlayFrames, gReadFrame, gReadMemb, gReadMessage, gSyncReqFrame,
  gTtlOf, peerSupportsGroup,
} from './frames.ts'
import { freshGroup } from './people.fixture.ts'

let g: GroupRecord
beforeEach(async () => ({ g } = await freshGroup()))
const fill = (length: number, byte = 7) => new Uint8Array(length).fill(byte)

test('a text and a file have their fields where every build reads them', () => {
  const text = gMsgFrame(g, 0x0102, 2 ** 32 + 5, 3, 1, fill(300))
  expect(text.subarray(0, 19)).toEqual(gConcat(Uint8Array.of(7, 1, 0), unhex(g.id)))
  expect([...text.subarray(19, 21), ...text.subarray(27, 32), ...text.subarray(72, 75)]).toEqual([2, 1, 5, 0, 0, 0, 3, 1, 1, 44])
  expect([text.subarray(40, 72), text.length]).toEqual([unhex(g.headHash), 375])
  expect(gReadMessage(gReadFrame(text)!)).toEqual({ lamport: 0x0102, ctr: 5, ttlCode: 3, kind: 1, content: fill(300) })

  const chainless = gMediaFrame({ ...g, headSeq: -1, headHash: '' }, 1, 1, 0, '{}')
  expect([chainless.subarray(32, 72), ...chainless.subarray(72)]).toEqual([fill(40, 0), 0, 2, 123, 125])
  expect(gReadMessage(gReadFrame(chainless)!)!.content).toEqual(Uint8Array.of(123, 125))
  expect([gMsgFrame(g, 1, 1, 0, 0, fill(0)).length, gDelFrame(g.id, '01'.repeat(32), 1, '02'.repeat(8)).length]).toEqual([75, 63])
  expect(gSyncReqFrame(g.id, -1).subarray(19)).toEqual(fill(8, 0))
})

test.each([
  [300, 200, [162, 138]],
  [400, 174, [186, 186, 28]],
  [4, 110 + 8192 + 64, [3, 1]],
  [0, 0, []],
])('%i events of %i bytes travel whole', (count, size, frames) => {
  const made = gMembFrames(g.id, Array(count).fill('07'.repeat(size)))
  expect(made.map((frame) => frame[19])).toEqual(frames)
  expect(made.flatMap((frame) => gReadMemb(gReadFrame(frame)!.body))).toEqual(Array(count).fill(fill(size)))
})

test('who left travels before who was brought in', () => {
  g.left = { a: { wire: '01', leaveHeadSeq: 0 }, b: { wire: '', leaveHeadSeq: 0 } }
  g.invited = { c: { wire: '03', inviterHex: '', inviteHeadSeq: 0, ts: 0, payload: '' } }
  expect(gOverlayFrames(g).map((frame) => [frame[2], ...frame.subarray(19)])).toEqual([[5, 1], [7, 3]])
})

test('hostile frames are read within their own bytes, or not at all', () => seeded((chance) => {
  const good = [gMsgFrame(g, 1, 1, 0, 0, fill(90)), gMediaFrame(g, 1, 1, 0, '{}'), ...gMembFrames(g.id, Array(9).fill('07'.repeat(180)))]
  for (let i = 0; i < 3000; i++) {
    const frame = gReadFrame(damaged(good[chance.below(good.length)]!, chance))
    if (!frame) continue
    expect(gReadMemb(frame.body).reduce((sum, event) => sum + event.length, 0)).toBeLessThanOrEqual(frame.body.length)
    if (frame.gtype === 0 || frame.gtype === 4) gReadMessage(frame)
  }
}))

test('sent again, a message keeps its timer, and an expired one stays away', () => {
  const ttl = (m: Partial<Message>) => gTtlOf({ ...g, disappearTtl: 2 }, m as Message)
  const later = now() + 60_000
  expect([ttl({}), ttl({ gttl: 3, expiry: later }), ttl({ expiry: later }), ttl({ gttl: 3, expiry: now() - 1000 })]).toEqual([0, 3, 2, -1])
})

test('frames go to everybody who has not said that groups mean nothing to them', () => {
  const known = (key: string, c: Partial<Contact>, session = true) => {
    state.contacts[key] = { name: '', messages: [], unread: 0, lastSeen: 0, ...c }
    if (session) state.sessions[key] = fill(1)
  }
  known('old', { caps: 1 })
  known('now', { caps: 3, q: { id: '', token: '', pow: false } })
  known('silent', {})
  known('new', { caps: 0 }, false)
  expect(['old', 'now', 'silent', 'new', 'nobody'].map(peerSupportsGroup)).toEqual([false, true, true, true, false])
  expect(['now', 'silent', 'nobody'].map(gAddEligible)).toEqual([true, false, false])
})
