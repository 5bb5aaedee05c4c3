import { afterEach, expect, test, vi } from 'vitest'
import { open } from '../debug.view.ts'
import { openMicrophone } from './microphone.ts'

vi.mock('../codec/thread.ts', () => ({ codec: async () => ({ add() {}, drop() {} }) }))
afterEach(() => vi.unstubAllGlobals())

test('whoever looks for a forgotten microphone is told of one that still opens though its note was given up', async () => {
  const stop = vi.fn()
  let loaded: () => void
  const tap = new Promise<void>((resolve) => (loaded = resolve))
  vi.stubGlobal('AudioContext', class {
    state = 'running'
    audioWorklet = { addModule: () => tap }
    createMediaStreamSource() {}
    async resume() {}
    async close() {}
  })
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => ({ getTracks: () => [{ stop }] }) } })
  let isWanted = true
  const opening = openMicrophone(() => !isWanted, () => {})
  await vi.waitFor(() => expect(open.voiceInputsLive()).toBe(1))
  isWanted = false
  expect([open.voiceInputsLive(), stop.mock.calls.length]).toEqual([1, 0])
  loaded!()
  await opening
  expect([open.voiceInputsLive(), stop.mock.calls.length]).toEqual([0, 1])
})
