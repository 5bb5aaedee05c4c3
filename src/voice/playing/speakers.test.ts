import { afterEach, expect, test, vi } from 'vitest'
import { bufferSpeaker } from './speakers.view.ts'

const clip = { url: 'blob:note', bytes: 1, dur: 5 }
let decoded = (_sound: object): void => {}
const sounding = vi.fn()
vi.mock('../../kit/index.ts', () => ({
  ensureAudio: () => ({ currentTime: 0, decodeAudioData: () => new Promise((done) => (decoded = done)) }),
  sounds() {},
}))
afterEach(() => vi.unstubAllGlobals())

test('a note that was paused or closed while it was made ready begins no sound of its own', async () => {
  vi.stubGlobal('navigator', {})
  vi.stubGlobal('fetch', async () => new Response('note'))
  vi.stubGlobal('AudioBufferSourceNode', class {
    connect(): void {}
    addEventListener(): void {}
    stop(): void {}
    start = sounding
  })
  const speaker = bufferSpeaker()
  const ready = async (meanwhile: () => void): Promise<void> => {
    const playing = speaker.play(clip, 2, 1)
    await new Promise((later) => setTimeout(later, 5))
    meanwhile()
    decoded({})
    await playing
  }
  await ready(speaker.pause)
  expect(sounding).not.toHaveBeenCalled()
  await speaker.resume(1)
  expect(sounding).toHaveBeenCalledWith(0, 2)
  await ready(speaker.unload)
  expect(sounding).toHaveBeenCalledTimes(1)
})
