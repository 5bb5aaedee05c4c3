import { beforeEach, describe, expect, test, vi } from 'vitest'
import { POLL_SLOTS } from '../../net/index.ts'
import { clearRun } from '../../state/run.ts'
import { clearState, state } from '../../state/state.ts'
import { memory } from '../memory.ts'
import { markHot } from '../peers.ts'
import { afterScan, fillWindow, packStripes, planTick, planWidths, prepScan, ringTake, type PollRing } from './plan.ts'

vi.mock('../../core/index.ts', async (load) => ({
  ...(await load<object>()),
  session_sid: (session: Uint8Array) => new Uint8Array(8).fill(session[0]!),
}))

const peer = (n: number): string => n.toString(16).padStart(64, '0')
const ANNA = peer(1)
function know(count: number, unknown = false): string[] {
  const from = Object.keys(state.contacts).length + 1
  return Array.from({ length: count }, (_, i) => {
    const key = peer(from + i)
    state.contacts[key] = { name: '', lastSeen: 0, unread: 0, messages: [], sign: new Uint8Array(32), ...(unknown && { unknown }) }
    state.sessions[key] = Uint8Array.of(1)
    return key
  })
}
beforeEach(() => {
  vi.useFakeTimers({ now: 1e12 })
  clearState()
  clearRun()
  memory.hotUntil.clear()
})

describe('how much of a tick each contact gets', () => {
  test('what a relay sees depends on the accepted contacts alone', () => {
    const friends = know(30)
    const size = (keys: string[], turn: boolean): number => planTick(keys, turn).reduce((sum, { bins }) => sum + bins, 0)
    const before = [size(friends, false), size(friends, true)]
    const all = [...friends, ...know(200, true)]
    friends.slice(0, 9).forEach(markHot)
    expect([size(all, false), size(all, true)]).toEqual(before)
  })

  test('busy chats are looked at more widely, and nobody is left out for good', () => {
    const friends = know(300)
    markHot(friends[0]!)
    const seen = new Map<string, number>()
    for (let tick = 0; tick < 40; tick++) {
      const widths = planWidths(friends, 4 * POLL_SLOTS)
      expect(widths.reduce((sum, [, width]) => sum + width, 0)).toBeLessThanOrEqual(4 * POLL_SLOTS)
      for (const [key] of widths) seen.set(key, (seen.get(key) ?? 0) + 1)
    }
    expect([seen.size, seen.get(friends[0]!)]).toEqual([300, 40])
    expect(planWidths(friends.slice(0, 4), POLL_SLOTS)).toContainEqual([friends[0], 6])
  })

  test('a rotation gives everybody their turn before anybody comes twice', () => {
    const ring: PollRing = { list: [], at: 0 }
    const laps = Array.from({ length: 5 }, () => ringTake(ring, ['a', 'b', 'c', 'd', 'e'], 2)).flat()
    expect(laps.slice(0, 5).sort()).toEqual(['a', 'b', 'c', 'd', 'e'])
    expect(ringTake(ring, ['a'], 3)).toEqual(['a'])
  })

  test('each counter of a window is asked for once, spread over the requests', () => {
    const plans = know(5).map((key) => prepScan(key, 6)!)
    for (const plan of plans) fillWindow(plan, true, () => false)
    const bins = packStripes(plans, 2, true)
    expect(bins.map(({ used }) => used)).toEqual([15, 15])
    for (const plan of plans) {
      const asked = bins.flatMap(({ items }) => items.filter((item) => item.plan === plan).flatMap(({ ctrs }) => ctrs))
      expect(asked.sort()).toEqual([0, 1, 2, 3, 4, 5])
    }
  })
})

describe('the receive cursor', () => {
  const tick = (allUp = true) => {
    const plan = prepScan(ANNA, 6)!
    afterScan(plan, allUp)
    vi.advanceTimersByTime(3000)
    return plan
  }
  beforeEach(() => void know(1))

  test('moves over what decrypted, and over what failed once the peer went on', () => {
    state.recvDone[ANNA] = [0, 1, 3]
    memory.recvFail.set(ANNA, new Map([[2, Date.now()]]))
    expect(tick().cur).toBe(2)
    vi.advanceTimersByTime(20_000) // Another relay may still bring a genuine copy.
    expect(tick().cur).toBe(4)
    expect(state.ackRx[ANNA]).toMatchObject({ sk: [2, 1] })
  })

  test('is never moved by a relay that says a mailbox is empty', () => {
    for (let i = 0; i < 100; i++) tick()
    expect(state.recvCursor[ANNA]).toBeUndefined()
  })

  test('passes a frame that vanished only while all relays are up and the peer went on', () => {
    vi.spyOn(console, 'warn').mockReturnValue()
    state.recvDone[ANNA] = [2]
    for (let i = 0; i < 100; i++) tick(false)
    expect(state.recvCursor[ANNA]).toBeUndefined()
    for (let i = 0; i < 40; i++) tick()
    expect(state.recvCursor[ANNA]).toBe(3)
  })

  test('takes no gap for a year old because the clock was set back', () => {
    tick()
    vi.setSystemTime(Date.now() - 3_600_000)
    state.recvDone[ANNA] = [1]
    for (let i = 0; i < 5; i++) tick()
    expect([state.recvCursor[ANNA], state.contacts[ANNA]!.messages]).toEqual([undefined, []])
  })

  test('stuck, it looks further and further ahead, for a peer whose earlier frames are gone', () => {
    const tops = Array.from({ length: 12 }, () => {
      const plan = tick()
      fillWindow(plan, true, () => false)
      return Math.max(...plan.ctrs)
    })
    expect(tops.at(-1)).toBeGreaterThan(tops[0]! + 10)
  })
})
