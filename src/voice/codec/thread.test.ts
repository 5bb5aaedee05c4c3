import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codec } from './thread.ts'

vi.mock('../../base/verified.ts', () => ({ sriWorkerUrl: async () => 'worker', sriCode: async () => 'code' }))
let thread: { onerror?: () => void; onmessage?: (answer: { data: object }) => void }
let works = true
beforeEach(() => {
  vi.stubGlobal('Worker', class {
    onerror?: () => void
    onmessage?: (answer: { data: object }) => void
    constructor() {
      thread = this
    }
    postMessage(order: { id?: number; code?: string }): void {
      if (!order.code) return
      queueMicrotask(() => (works ? thread.onmessage!({ data: { id: order.id, value: undefined } }) : thread.onerror!()))
    }
    terminate(): void {}
  })
})
afterEach(() => void vi.useRealTimers())

test('a codec that does not begin is known before anybody speaks, one that ends keeps nobody waiting, and the next try is a new one', async () => {
  works = false
  await expect(codec()).rejects.toThrow('ended')
  works = true
  const note = await codec()
  thread.onerror!()
  await expect(note.finish()).rejects.toThrow('ended')
  expect(await codec()).not.toBe(note)
})

test('a thread that the system ended without a word keeps nobody waiting for ever, and the next recording has a new one', async () => {
  vi.useFakeTimers()
  const note = await codec()
  const kept = expect(note.finish()).rejects.toThrow('ended')
  await vi.advanceTimersByTimeAsync(60_000)
  await kept
  expect(await codec()).not.toBe(note)
})
