import { afterEach, expect, test, vi } from 'vitest'
import { MediaSession } from './session.ts'

afterEach(() => vi.unstubAllGlobals())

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
