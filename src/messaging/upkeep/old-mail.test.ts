import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { hex } from '../../base/bytes.ts'
import { coreInit, set_delivery_v2 } from '../../core/index.ts'
import { acquainted, env2Of, envelopeOf, write, type Person } from '../../core/people.fixture.ts'
import { relays, type RelayEntry } from '../../net/index.ts'
import { clearState, state } from '../../state/state.ts'
import { boxOf, decodeRequest, encodeResponse, readFetchEntry, type RequestOf } from '../../wire/index.ts'
import { m2Load } from '../mail/state.ts'
import { plugNeighbours, type CatalogueRow, type MailStem } from '../ports.ts'
import { m2CameOnline, m2OldTry, m2Stated } from './old-mail.ts'

vi.mock('../receiving/spool.ts', async (load) => ({ ...(await load<object>()), drainSpool: async () => {} }))

const DAY = 86_400_000
const row = (name: string, group: string, level = 3): CatalogueRow => ({ relay_pub: name.repeat(64), group: group.repeat(16), level })
const OWN = row('1', '1')
const CATALOGUE = [OWN, row('2', '1'), row('3', '3'), row('4', '4'), row('5', '5', 1)]

let anna: Person
let bert: Person
/** Envelopes by mailbox, as every elder keeps them. */
let kept: Map<string, Uint8Array>
let asked: { relay: string; box: string }[]
let reach: CatalogueRow[]

beforeAll(async () => {
  await coreInit()
  set_delivery_v2(true)
})
beforeEach(() => {
  vi.useFakeTimers()
  clearState()
  ;[anna, bert] = acquainted()
  const key = hex(anna.sign)
  Object.assign(state, { account: bert.account, mySign: bert.sign, myKey: hex(bert.sign) })
  state.contacts[key] = { sign: anna.sign, name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
  state.sessions[key] = bert.session
  kept = new Map(Array.from({ length: 6 }, () => {
    const { request } = write(anna, new Uint8Array(128), { now: Date.now() })
    return [hex(boxOf(envelopeOf(request))), env2Of(request)]
  }))
  asked = []
  reach = CATALOGUE
  relays.push({ key: OWN.relay_pub } as RelayEntry)
  const stem: Partial<MailStem> = {
    elders: () => reach,
    async call(relay, request) {
      const { mail } = decodeRequest(request) as RequestOf<'Mail'>
      const { entries } = mail as { entries: Uint8Array }
      expect(entries.length).toBe(113)
      const box = hex(readFetchEntry(entries, 0).id)
      asked.push({ relay, box })
      const envelope = kept.get(box)
      return encodeResponse({ kind: 'Mail', mail: { kind: 'Fetched', keepDays: 97, left: false, envelopes: envelope ? [envelope] : [] } })
    },
  }
  plugNeighbours({ stem: () => stem as MailStem, catalogue: () => CATALOGUE })
  m2Load()
})
afterEach(() => {
  relays.length = 0
  plugNeighbours({ stem: () => undefined, catalogue: () => [] })
  vi.useRealTimers()
})
const counters = (): unknown[] => state.spool.map(({ rn }) => rn).sort()

test('after an absence longer than the own relays keep mail, two strangers to them hand over all that is missing', async () => {
  m2CameOnline(50 * DAY)
  m2Stated(OWN.relay_pub, 30)
  await vi.advanceTimersByTimeAsync(5 * 3_600_000)
  expect(counters()).toEqual([0, 1, 2, 3, 4, 5])
  expect(new Set(asked.map(({ relay }) => relay))).toEqual(new Set(['3'.repeat(64), '4'.repeat(64)]))
  expect(new Set(asked.map(({ relay, box }) => relay + box)).size).toBe(asked.length)
})

test('a short absence asks nobody', async () => {
  m2CameOnline(20 * DAY)
  m2Stated(OWN.relay_pub, 30)
  await vi.advanceTimersByTimeAsync(5 * 3_600_000)
  expect(asked).toEqual([])
})

test('elders that come into reach later are asked then, and a catalogue that fails costs no fetched mail', async () => {
  plugNeighbours({ catalogue: () => { throw new Error('not loaded') } })
  m2CameOnline(50 * DAY)
  expect(() => m2Stated(OWN.relay_pub, 30)).not.toThrow()
  plugNeighbours({ catalogue: () => CATALOGUE })
  reach = [OWN, row('2', '1')]
  m2OldTry()
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(asked).toEqual([])
  reach = CATALOGUE
  m2OldTry()
  await vi.advanceTimersByTimeAsync(5 * 3_600_000)
  expect(counters()).toEqual([0, 1, 2, 3, 4, 5])
})
