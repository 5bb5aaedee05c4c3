import { expect, test, vi } from 'vitest'
import { coreInit } from '../../core/index.ts'
import type { RelayEntry } from '../../net/index.ts'
import type { Taken } from '../engine/fetch.ts'
import { drain, type Attempt } from './drain.ts'

let asked = 0
vi.mock('../thread.ts', () => ({
  engine: {
    readRequest: async () => new Uint8Array(1),
    /** Always one step further on, and never a place. */
    takeAnswer: async (): Promise<Taken> => {
      if (++asked > 500) throw new Error('it goes on for ever')
      const next = new Uint8Array(18)
      new DataView(next.buffer).setUint32(0, asked)
      return { served: true, more: true, next, places: new Uint8Array(0), ids: [], fresh: 0, lacks: 0, have: 0 }
    },
  },
}))

test('a relay that promises more of a file and names nothing is left, so that others are asked', async () => {
  await coreInit()
  const relay = { key: 'ab'.repeat(32), anonCh: { ready: () => true, rpc: async () => new Uint8Array(0) } } as unknown as RelayEntry
  const attempt: Attempt = { fid: 'f', full: false, cut: false, stopped: () => asked > 400, progress() {} }
  let clock = 0
  const watch = vi.spyOn(performance, 'now').mockImplementation(() => (clock += 1000)) // It may be asked only so often a second.
  await drain(attempt, relay, 0, { id: 'box', lacks: 100, size: 100, taken: [] })
  watch.mockRestore()
  expect(asked).toBeLessThan(100)
})
