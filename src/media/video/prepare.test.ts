import { expect, test, vi } from 'vitest'
import { join, latin1 } from '../image/pictures.fixture.ts'
import { isVideoMetadataFree } from '../strip/strip.ts'
import { block, box, element, entry, EBML, ftyp, MEDIA, movie, phoneVideo, sound, track, webVideo } from '../strip/videos.fixture.ts'
import { vidPrepare } from './prepare.ts'

const file = (bytes: Uint8Array, name = 'IMG at home.exe', type = '') => new File([bytes as BlobPart], name, { type })

test('a video leaves clean, under a name that says nothing, with what its container tells', async () => {
  const prepared = await vidPrepare(file(phoneVideo()), 'image/jpeg')
  if (!prepared?.ok || 'sound' in prepared) throw new Error('refused')
  expect(prepared).toMatchObject({ mime: 'video/mp4', meta: { vid: 1, w: 240, h: 320, dur: 3 } })
  expect(prepared.file).toMatchObject({ name: 'video.mp4', type: 'video/mp4', size: phoneVideo().length })
  expect(await isVideoMetadataFree(prepared.file)).toBe(true)
  // A send that is tried again brings the same file.
  expect(await vidPrepare(prepared.file, prepared.mime)).toBeNull()
  expect(await vidPrepare(file(webVideo()), '')).toMatchObject({ ok: true, mime: 'video/webm', file: { name: 'video.webm' } })
})

test('what is no video goes on as it is, and what cannot be cleaned goes nowhere', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const song = movie('la la', [track({ id: 1, handler: 'soun', entry: sound('mp4a', 2, 16), chunks: [MEDIA], sizes: [5] })], { brand: 'M4A ', extra: [box('udta', box('\xa9xyz', '+52.5200+013.4050/'))] })
  const protectedSong = join(ftyp('M4A '), latin1('\0\0\0\x08moov\0\0\0\x08moov'))
  for (const [name, bytes, mime] of [
    ['a photo', latin1('\xff\xd8\xff\xe0 and more bytes\0'), 'video/mp4.'], ['a song nobody can walk', protectedSong, 'audio/mp4'],
  ] as const) expect(await vidPrepare(file(bytes), mime), name).toBeNull()

  const recorded = await vidPrepare(file(song), 'audio/mp4')
  expect(new TextDecoder().decode(await (recorded as { sound: Blob }).sound.arrayBuffer())).toMatch(/^(?!.*(52|phone|home)).*la la/s)

  const laced = join(EBML, element(0x18538067, element(0x1654ae6b, entry(1, 1, 'V_MPEG4/ISO/AVC')), element(0x1f43b675, block(1, 'x', '\x82'))))
  const unreadable = { size: 9, slice: () => ({ arrayBuffer: () => Promise.reject(new Error('gone')) }) } as unknown as Blob
  for (const [name, source] of [
    ['AVI', file(latin1('RIFF\0\0\0\0AVI LIST'))], ['a broken MP4', file(phoneVideo().subarray(0, 60))], ['laced', file(laced)], ['unreadable', unreadable],
  ] as const) expect(await vidPrepare(source, ''), name).toMatchObject({ ok: false, msg: expect.stringMatching(/./) })
})
