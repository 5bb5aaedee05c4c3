import { afterEach, expect, test, vi } from 'vitest'
import { joinAudible } from '../../base/audible.ts'
import { MediaSession } from './session.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.each([
  ['an Android phone', 'Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 Chrome/130.0 Mobile Safari/537.36', 'earpiece', 'the ear'],
  ['an iPhone', 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) AppleWebKit/605.1.15 Version/18.0 Safari/604.1', 'speaker', 'the room'],
])('no road of a call is silent: %s', (_phone, userAgent, mode, place) => {
  vi.stubGlobal('navigator', { userAgent })
  vi.stubGlobal('Audio', class { play = async () => {}; pause(): void {} })
  const roads: unknown[] = []
  const session = Object.assign(Object.create(MediaSession.prototype) as object, {
    playNode: { connect: (to: unknown) => roads.push(to), disconnect() {} },
    playCtx: { destination: 'the room', createMediaStreamDestination: () => 'the ear' },
  }) as unknown as MediaSession
  expect([session.setOutput('earpiece'), roads]).toEqual([mode, [place]])
})

test('a headset that is gone in the middle of a call leaves the call the next microphone, muted as the one before', async () => {
  const opened: { enabled: boolean; onended?: () => void }[] = []
  vi.stubGlobal('navigator', {
    userAgent: '',
    mediaDevices: {
      async getUserMedia() {
        const track = { enabled: true }
        opened.push(track)
        return { getAudioTracks: () => [track] }
      },
    },
  })
  vi.stubGlobal('MediaStreamTrackProcessor', class { readable = 'samples' })
  const heard: unknown[] = []
  const worker = {
    onmessage: null as ((news: { data: object }) => void) | null,
    postMessage(order: object) {
      if (!('track' in order)) return
      heard.push(order)
      worker.onmessage!({ data: { speaking: true } })
    },
  }
  const end = vi.fn()
  const session = Object.assign(Object.create(MediaSession.prototype) as object, { worker, call: { muted: true, end } }) as unknown as { listen(): Promise<void> }
  await session.listen()
  opened[0]!.onended!()
  await vi.waitFor(() => expect(heard).toEqual(Array(2).fill(expect.objectContaining({ muted: true, track: 'samples' }))))
  expect([opened.map(({ enabled }) => enabled), end.mock.calls]).toEqual([[false, false], []])
})

test('a touch brings the sound back that a phone stopped while the page was left', () => {
  const playCtx = { state: 'interrupted', resume: async () => void (playCtx.state = 'running') }
  const session = Object.assign(Object.create(MediaSession.prototype) as object, { playCtx }) as unknown as MediaSession
  expect(session.audioStuck()).toBe(true)
  session.kickAudio()
  expect(session.audioStuck()).toBe(false)
})

test('two who look at the sound of a call at once both hear of it, and nobody waits for a thread that is silent', async () => {
  vi.useFakeTimers()
  const worker = { onmessage: null as ((news: { data: object }) => void) | null, postMessage() {} }
  const session = Object.assign(Object.create(MediaSession.prototype) as object, {
    worker, looks: [], playCtx: { state: 'running' }, crypto: { slot: 2 },
  }) as unknown as Pick<MediaSession, 'figures'> & { answer(): Promise<void> }
  const told: unknown[] = []
  const look = () => void session.figures().then((sound) => told.push(sound?.slot))
  void session.answer()
  look()
  look()
  worker.onmessage!({ data: { figures: { cap: {}, play: {} } } })
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toEqual([2, 2])
  look()
  await vi.advanceTimersByTimeAsync(3000)
  expect(told).toEqual([2, 2, undefined])
})

test('whoever has no sound output, so that nothing can be played, is heard all the same', async () => {
  vi.useFakeTimers()
  const listen = vi.fn(async () => {})
  vi.stubGlobal('navigator', { userAgent: '' })
  vi.stubGlobal('Worker', class {})
  const playCtx = { resume: async () => {}, audioWorklet: { addModule: () => new Promise(() => {}) } }
  const session = Object.assign(Object.create(MediaSession.prototype) as object, { playCtx, listen }) as unknown as MediaSession
  void session.start()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(listen).toHaveBeenCalledOnce()
})

test('the end of a call takes no microphone from a recording, as a phone does that is told to play alone', async () => {
  let records = true
  joinAudible({ records: () => records })
  const audioSession = { type: 'play-and-record' }
  vi.stubGlobal('navigator', { userAgent: '', audioSession })
  const session = Object.assign(Object.create(MediaSession.prototype) as object, { dropEar() {}, crypto: { destroy() {} } }) as unknown as MediaSession
  const after = []
  for (records of [true, false]) {
    await session.stop(false)
    after.push(audioSession.type)
  }
  expect(after).toEqual(['play-and-record', 'playback'])
})
