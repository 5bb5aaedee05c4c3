import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sleep } from '../base/time.ts'
import { vidAutoCap } from './autoload.ts'
import { vidBox } from './box.ts'
import { forgetSlot, heldSlot, vidSlot, vidSlotFree, vidSlotStop } from './slot.ts'
import type { VidSource } from './source.ts'
import { vidFmtDur } from './times.ts'

it('gives every film a tile that is neither a stripe nor a tower', () => {
  const tiles: [of: [number, number], tile: [number, number]][] = [
    [[0, 500], [260, 146]], [[1920, 1080], [280, 158]], [[1080, 1920], [191, 340]], [[100, 100], [160, 160]],
    [[4000, 100], [280, 120]], [[100, 4000], [160, 340]],
  ]
  for (const [of, tile] of tiles) expect(vidBox(...of), String(of)).toEqual(tile)
})

it('writes lengths as people read them', () => {
  expect([0, 6.99, 725, 3723].map(vidFmtDur)).toEqual(['0:00', '0:07', '12:05', '1:02:03'])
})

it('lets no film come unasked where data is saved, and smaller ones where it is dear', () => {
  const mib = (connection: Parameters<typeof vidAutoCap>[0]): number => vidAutoCap(connection) / 2 ** 20
  expect([mib({ saveData: true }), mib({ type: 'cellular' }), mib({ effectiveType: '3g' }), mib({ type: 'wifi' }), mib(undefined)]).toEqual([0, 10, 10, 20, 20])
})

// ── The one that is held ─────────────────────────────────────────────────────────────────────────────────────────

const MP4 = Uint8Array.from('\0\0\0\x18ftypisom\0\0\0\0isommp42', (letter) => letter.charCodeAt(0))

/** Comes in four parts; the next one when `step` is called. */
function slowFilm(key: string): { src: VidSource; step(): Promise<void>; parts(): number } {
  let parts = 0
  let next = (): void => {}
  const blob = async (goesOn: (part: number) => boolean): Promise<Blob | null> => {
    while (parts < 4) {
      await new Promise<void>((done) => { next = done })
      parts++
      if (!goesOn(parts / 4)) return null
    }
    return new Blob([MP4])
  }
  return {
    src: { key, fid: () => key, blob } as unknown as VidSource,
    parts: () => parts,
    async step() {
      next()
      await sleep(0)
    },
  }
}

const open = new Set<string>()
beforeEach(() => {
  let count = 0
  vi.spyOn(URL, 'createObjectURL').mockImplementation(() => {
    const url = `blob:${count++}`
    open.add(url)
    return url
  })
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation((url) => void open.delete(url))
})
afterEach(() => {
  vidSlotFree()
  open.clear()
  vi.restoreAllMocks()
})

it('puts a film together once for all who ask, and holds one alone', async () => {
  const [first, second] = [slowFilm('first'), slowFilm('second')]
  const heard: number[] = []
  const asked = [vidSlot(first.src), vidSlot(first.src, (part) => heard.push(part))]
  for (let part = 0; part < 4; part++) await first.step()
  const [one, same] = await Promise.all(asked)
  expect(one).toBe(same)
  expect(one?.type).toBe('video/mp4')
  expect(heard).toEqual([0.25, 0.5, 0.75, 1])

  const other = vidSlot(second.src)
  expect(open.size).toBe(0)
  for (let part = 0; part < 4; part++) await second.step()
  expect(heldSlot(second.src)).toBe(await other)
  expect(open.size).toBe(1)
})

it('ends at the next part when another film is asked for, or the viewer is closed, but not while it is saved', async () => {
  const [left, closed, saved] = [slowFilm('left'), slowFilm('closed'), slowFilm('saved')]
  const leaving = vidSlot(left.src)
  await left.step()
  const closing = vidSlot(closed.src)
  await left.step()
  expect(await leaving).toBeNull()
  expect(left.parts()).toBe(2)
  vidSlotStop(closed.src)
  await closed.step()
  expect(await closing).toBeNull()

  const saving = vidSlot(saved.src, undefined, true)
  vidSlotStop(saved.src)
  for (let part = 0; part < 4; part++) await saved.step()
  expect((await saving)?.blob.size).toBe(MP4.length)
})

it('saves a film to its end although another is opened meanwhile, and holds that one; a lock ends both', async () => {
  const [saved, watched] = [slowFilm('saved'), slowFilm('watched')]
  const saving = vidSlot(saved.src, undefined, true)
  await saved.step()
  const watching = vidSlot(watched.src)
  for (let part = 0; part < 4; part++) await Promise.all([saved.step(), watched.step()])
  expect([(await saving)?.blob.size, heldSlot(saved.src), heldSlot(watched.src)]).toEqual([MP4.length, null, await watching])

  const cut = slowFilm('cut')
  const over = [vidSlot(cut.src, undefined, true), vidSlot(slowFilm('last').src)]
  forgetSlot()
  await cut.step()
  expect([await over[0], cut.parts()]).toEqual([null, 1])
})
