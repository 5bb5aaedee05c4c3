import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { bearsFile, noteRequest, turnOfFile } from './share.ts'
import type { RelayEntry } from './types.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('films in every direction leave a relay room for the chat: none of its requests is one too many', async () => {
  const relay = { anonCh: { ready: () => true } } as unknown as RelayEntry
  const asked: number[] = []
  const ask = (): void => {
    noteRequest(relay.anonCh)
    asked.push(performance.now())
  }
  let going = true
  // One leaves, one comes, and a channel's is read.
  for (const gapMs of [20, 25, 50]) {
    void (async () => {
      while (going) {
        await turnOfFile(relay)
        ask()
        await new Promise((next) => { setTimeout(next, gapMs) })
      }
    })()
  }
  const chat = setInterval(ask, 80)
  await vi.advanceTimersByTimeAsync(10_000)
  clearInterval(chat)
  const most = Math.max(...asked.map((from) => asked.filter((at) => at >= from && at < from + 1000).length))
  expect([most <= 60, asked.length > 400]).toEqual([true, true])
  going = false
  await vi.advanceTimersByTimeAsync(2000)
  expect(bearsFile(relay)).toBe(true)
})
