import { beforeEach, expect, test, vi } from 'vitest'
import { clearRun } from '../../state/run.ts'
import { clearState, state } from '../../state/state.ts'
import type { OutboxItem } from '../../state/types.ts'
import { flushFrames, sealBatch } from './frames.ts'

let onDisk: OutboxItem[]
vi.mock('../../vault/index.ts', async (load) => ({
  ...(await load<object>()), save: () => void (onDisk = structuredClone(state.outbox)),
}))
vi.mock('../../net/index.ts', async (load) => ({ ...(await load<object>()), depositAll: async () => true }))

beforeEach(() => {
  clearState()
  clearRun()
})

test('whoever types while a hundred frames are sealed sees each letter at once', async () => {
  const steps: string[] = []
  const work = (): void => {
    for (const end = performance.now() + 10; performance.now() < end;);
  }
  setTimeout(() => steps.push('letter'))
  await sealBatch('test', ['a', 'b', 'c'], (key) => {
    steps.push(key)
    work()
  })
  expect(steps).toEqual(['a', 'letter', 'b', 'c'])
})

test('a text that lies on the relays is saved as waiting no more: after a power cut it would go again', async () => {
  const [ANNA, BERT, mid] = ['a'.repeat(64), 'b'.repeat(64), '1'.repeat(16)]
  const sent = { key: ANNA, id: '1', text: '/pay', ts: 1, mid }
  state.outbox = [sent, { ...sent, id: '2', mid: '2'.repeat(16) }, { ...sent, key: BERT }]
  state.outFrames[ANNA] = [{ req: '00', rs: { text: '/pay', ttl: 0, view: false, rep: null, id: '1', n: 0, w: false, mid } }]
  await flushFrames(ANNA, true)
  expect(onDisk.map(({ key, id }) => [key, id])).toEqual([[ANNA, '2'], [BERT, '1']])
})
