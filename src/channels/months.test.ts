/** A long row, and somebody who seldom looks in. */
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { plugIndexedDB } from '../base/indexed.ts'
import { coreInit, randomBytes } from '../core/index.ts'
import { clearState, state } from '../state/state.ts'
import { openHouses, type House } from '../../test/houses.ts'
import { flushChannelOutboxes, createChannel, pollOneChannel, sendPost, subscribeCard } from './index.ts'

vi.mock('../vault/index.ts', async (real) => ({
  ...(await real<object>()), amSecondary: () => false, save() {}, saveSoft() {}, saveAhead: async () => true, vaultDurable: async () => true,
}))

const MONTH_MS = 30 * 86_400_000
const MONTHS = 5
const A_MONTH = 400

let houses: House[]
let end: () => Promise<void>
beforeEach(async () => {
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  await coreInit()
  plugIndexedDB(new IDBFactory())
  clearState()
  ;({ houses, end } = await openHouses(3))
})
afterEach(() => {
  vi.useRealTimers()
  return end()
})

/** Always the same chance. */
let last = 5
const below = (count: number): number => (last = (last * 48_271) % 2_147_483_647) % count
/** One to three relays are in reach. */
const comeAndGo = (): void => {
  for (const house of houses) house.up = below(2) === 0
  houses[below(3)]!.up = true
}
const passes = (ms: number): void => void vi.setSystemTime(Date.now() + ms)

test('who looks in once a month reads each of 2,000 posts once, though each relay lacks some', { tags: 'long', timeout: 600_000 }, async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const id = createChannel('News')!
  const owners = state.channels
  state.channels = {}
  const done = subscribeCard(owners[id]!.card)
  expect(done).toEqual({ id })
  const readers = state.channels
  const c = readers[id]!
  const seen = new Set<string>()
  for (let month = 0; month < MONTHS; month++) {
    state.channels = owners
    for (let n = 0; n < A_MONTH; n++) {
      if (n % 5 === 0) comeAndGo()
      const files = n % 40 === 9 ? [{ bytes: new Blob([randomBytes(150_000) as BlobPart]), name: 'a.pdf', mime: 'application/pdf' }] : []
      expect(await sendPost(id, `${month * A_MONTH + n}`, files)).toBe(true)
      if (n % 5 === 4) await vi.waitFor(async () => {
        await flushChannelOutboxes()
        expect(state._outqTotal).toBe(0)
      }, 20_000)
      passes(MONTH_MS / A_MONTH)
    }
    state.channels = readers
    // Two minutes, and not all relays are in reach at first.
    for (let look = 0; look < 4; look++) {
      if (look === 0) comeAndGo()
      else if (look === 2) for (const house of houses) house.up = true
      await pollOneChannel(c)
      for (const { text } of c.posts) seen.add(text)
      passes(30_000)
    }
    const numbers = c.posts.map(({ text }) => Number(text))
    expect(numbers).toEqual([...new Set(numbers)].sort((a, b) => a - b))
  }
  expect([...seen].map(Number).sort((a, b) => a - b)).toEqual(Array.from({ length: MONTHS * A_MONTH }, (_, n) => n))
})
