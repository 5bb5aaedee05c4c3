// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { joinAudible } from '../../base/audible.ts'
import type { VidSource } from '../source.ts'
import { vidEl } from './element.view.ts'
import { vidLbLoad } from './load.view.ts'
import { Load, stage, type Parts } from './state.view.ts'

vi.mock('./bar.view.ts', () => ({ vidLbCtr() {}, vidLbSync() {} }))
vi.mock('./format.ts', () => ({ vidPrecheck: async () => 'maybe' }))

let talks = false
joinAudible({ talks: () => talks })

test.each([
  ['while nobody calls', false, false, 1],
  ['into no call that came while it was put together', false, true, 0],
  ['in a call in which it was pressed', true, true, 1],
])('a film that is opened plays %s', async (_when, before, after, plays) => {
  const play = vi.spyOn(vidEl(), 'play').mockClear().mockResolvedValue()
  talks = before
  let give = (_film: Blob): void => {}
  const blob = (): Promise<Blob> => new Promise((done) => (give = done))
  const src = { key: _when, fid: () => null, size: () => 1, dur: () => 1, blob } as unknown as VidSource
  const loading = vidLbLoad(stage.load = new Load(src, {} as Parts))
  talks = after
  give(new Blob([Uint8Array.of(0, 0, 0, 24, ...new TextEncoder().encode('ftypisom'), ...new Uint8Array(52))]))
  await loading
  expect([!!stage.load.url, play.mock.calls.length]).toEqual([true, plays])
})
