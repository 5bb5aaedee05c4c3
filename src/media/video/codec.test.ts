/*
 * Checks which codec string, size and label are read from handmade sample descriptions and
 * Matroska tracks. The result then goes to `vidDecodable` with an imagined device, to see when it
 * says yes, maybe or no. The builders write only the bytes that the parser looks at, so the films
 * have no samples.
 */
import { expect, test } from 'vitest'
import { u16be } from '../../base/bytes.ts'
import { box, EBML, element, entry, full, join, latin1, movie, track } from '../strip/videos.fixture.ts'
import { vidCodecInfo, vidCodecLabel, type VidCodecInfo } from './codec.ts'
import { vidDecodable, type DecoderQueries } from './decodable.ts'

/**
 * With the box header of 8 bytes, width falls on byte 32, height on 34 and the child boxes on 86,
 * the offsets that `_vcEntry` reads.
 */
const picture = (type: string, ...kids: Uint8Array[]) => box(type, '\0'.repeat(24), u16be(1920), u16be(1080), '\0'.repeat(50), ...kids)
const film = (...entries: Uint8Array[]) =>
  movie('', entries.map((e, i) => track({ id: i + 1, handler: 'vide', entry: e, chunks: [], sizes: [] })))
const colour = (primaries: number, transfer: number) => box('colr', 'nclx', u16be(primaries), u16be(transfer), '\0\0\0')
const avcC = (profile: string) => box('avcC', `\x01${profile}\xc3\x1f\xff`)
/**
 * 23 bytes, the least that is accepted. Byte 12 is the level, 0x5d or 93, and the low three bits
 * of byte 17 hold the depth less 8.
 */
const hvcC = (depth: number) =>
  box('hvcC', join('\x01\x01\x60\0\0\0\xb0\0\0\0\0\0\x5d\0\0\0\0', Uint8Array.of(0xf8 | (depth - 8)), '\0'.repeat(5)))

test.each([
  ['H.264', picture('avc1', avcC('\x64')), 'avc1.64C01F', 'H.264'],
  ['H.264 in ten bits', picture('avc3', avcC('\x6e'), colour(9, 16)), 'avc3.6EC01F', 'H.264 (High 10, HDR)'],
  ['HEVC', picture('hvc1', hvcC(8), colour(9, 1)), 'hvc1.1.6.L93.B0', 'HEVC (H.265)'],
  ['HEVC in ten bits', picture('hev1', hvcC(10), colour(9, 1)), 'hev1.1.6.L93.B0', 'HEVC (H.265, HDR)'],
  ['HEVC with a Dolby layer', picture('dvh1', hvcC(8), box('dvcC', '\x01\0\x10\x2d\x10')), 'hvc1.1.6.L93.B0', 'HEVC (H.265, HDR)'],
  ['AV1', picture('av01', box('av1C', '\x81\x08\x4c\0')), 'av01.0.08M.10', 'AV1'],
  ['AV1 of another version', picture('av01', box('av1C', '\x80\x08\x4c\0')), '', 'AV1'],
  ['VP9 with an odd level', picture('vp09', full('vpcC', '\0\x19\x80\0\0\0')), 'vp09.00.10.08', 'VP9'],
  ['ProRes', picture('apcn'), '', 'Apple ProRes'],
  ['a type nobody knows', picture('????'), '', ''],
])('names the decoder of a video: %s', async (_case, e, vc, label) => {
  const ci = await vidCodecInfo(film(e))
  expect(ci).toMatchObject({ vc, w: 1920, h: 1080, ct: 'video/mp4' })
  expect(vidCodecLabel(ci)).toBe(label)
})

test('the same of Matroska, and nothing of what isn’t one', async () => {
  const webm = (...content: Uint8Array[]) => join(EBML, element(0x18538067, ...content))
  const tracks = element(0x1654ae6b, entry(1, 1, 'V_VP9'), entry(2, 2, 'A_OPUS'))
  expect(await vidCodecInfo(new Blob([webm(tracks) as BlobPart]))).toMatchObject({ fam: 'vp9', vc: 'vp9', ct: 'video/webm' })
  // The cluster comes before the tracks, and the search stops there.
  expect(await vidCodecInfo(webm(element(0x1f43b675), tracks))).toBeNull()
  expect(await vidCodecInfo(latin1('no video, but long enough'))).toBeNull()
})

test('only a clear no keeps a video from being tried', async () => {
  // Both ways of asking answer from the same pattern, so a test can take one away and leave the
  // other.
  const device = (known: RegExp, wk = false): DecoderQueries => ({
    canPlay: (type) => (known.test(type) ? 'probably' : ''), info: async ({ video }) => ({ supported: known.test(video!.contentType) }), wk,
  })
  const info = async (...entries: Uint8Array[]) => (await vidCodecInfo(film(...entries)))!
  const hevc = await info(picture('hvc1', hvcC(10)))
  const asked = (ci: VidCodecInfo, caps: DecoderQueries) => vidDecodable(ci, 1e6, 10, caps)
  expect(await asked(hevc, device(/hvc1\.1\.6/))).toBe('yes')
  // This device knows HEVC, but under another profile than the one asked for: no clear no.
  expect(await asked(hevc, device(/hvc1\.2\.4/))).toBe('maybe')
  expect(await asked(hevc, device(/avc1/))).toBe('no')
  expect(await asked(hevc, { ...device(/avc1/), info: null })).toBe('maybe')
  // The first track can't be played here, but the second, kept in `alts`, can.
  expect(await asked(await info(picture('hvc1', hvcC(8)), picture('avc1', avcC('\x64'))), device(/avc1/))).toBe('yes')
  // The pattern matches whatever isn't empty, yet ProRes has no codec string to ask with.
  expect(await asked(await info(picture('apcn')), device(/./))).toBe('no')
  expect(await asked(await info(picture('apcn')), device(/./, true))).toBe('maybe')
})
