/*
 * Checks that a camera goes off once nobody wants it, with a stubbed page, navigator and stream in
 * place of real ones. Both tests share one track, so the calls of its stop function tell how often
 * a camera was let go.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openCamera, stopCamera, watchCamera } from './camera.view.ts'

const track = { label: '', getSettings: () => ({}), stop: vi.fn() }
const stream = { getVideoTracks: () => [track], getTracks: () => [track] } as unknown as MediaStream
afterEach(() => {
  // Comes before the mocks are cleared: a stop caused here would otherwise be counted in the next
  // test.
  stopCamera()
  vi.unstubAllGlobals()
  vi.clearAllMocks()
})

beforeEach(() => {
  vi.stubGlobal('isSecureContext', true)
  vi.stubGlobal('document', { hidden: false })
  vi.stubGlobal('navigator', { userAgent: '', mediaDevices: { getUserMedia: async () => stream, enumerateDevices: async () => [] } })
})

test('a camera that arrives on a page that somebody left meanwhile does not run there unseen', async () => {
  vi.stubGlobal('document', { hidden: true })
  expect([await openCamera(), track.stop.mock.calls.length]).toEqual(['late', 1])
})

test('a camera that arrives when nobody wants it any more goes off, whether or not somebody looked through it', async () => {
  expect(await openCamera()).toBe(stream)
  stopCamera()
  expect(track.stop).toHaveBeenCalledOnce()

  // Takes the callback and never runs it, so no picture is looked at and only the tie between
  // stream and video is tested.
  vi.stubGlobal('requestAnimationFrame', vi.fn())
  const video = { play: async () => {}, pause: vi.fn(), srcObject: null as unknown }
  watchCamera((await openCamera()) as MediaStream, video as unknown as HTMLVideoElement, () => false)
  expect(video.srcObject).toBe(stream)
  stopCamera()
  expect([track.stop.mock.calls.length, video.srcObject]).toEqual([2, null])
})
