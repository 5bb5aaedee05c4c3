/*
 * Checks the stripping end to end on small films put together byte by byte. A typical case builds
 * a film, runs it through `stripVideoMeta` by way of `stripped`, and compares the output as text
 * with the input: notes must be gone while pictures keep their offsets. Other groups feed
 * malformed input that must be refused by name, measure in `gap` the media that no kept sample
 * claims, and check the filler bytes directly. Expected strings follow the exact lengths of what
 * they replace, so a fixture and its expectation have to change together.
 */
import { describe, expect, test } from 'vitest'
import { u16be } from '../../base/bytes.ts'
import { isVideoMetadataFree, stripVideoMeta } from './strip.ts'
import { _vsFiller } from './units.ts'
import {
  AVC, avc1, block, box, EBML, element, entry, ftyp, full, info, join, MEDIA, MESSAGE, movie, open, phoneVideo, SILENCE, SLICE, sound, textOf,
  track, u32, webVideo,
} from './videos.fixture.ts'

const SECRETS = /GPS|52\.5|place|hidden|phone|compress|VEND|home|xmp|street|Recorder|03:04|Berlin|behind/

async function stripped(bytes: Uint8Array) {
  const result = await stripVideoMeta(bytes)
  if (!result.ok) throw new Error(result.err)
  return result
}

describe.each([
  ['MP4', phoneVideo(), { kind: 'mp4', mime: 'video/mp4', info: { dur: 3, w: 320, h: 240, rot: 90 } }, [
    'uuid', 'mvhd.times', 'trak(meta)', 'tkhd.times', 'mdhd.times', 'hdlr.name', 'stsd.vendor/compressor', 'tref/cdsc', 'moov/udta', 'SEI',
  ]],
  ['WebM', webVideo(), { kind: 'webm', mime: 'video/webm', info: { dur: 3, w: 0, h: 0, rot: 0 } }, [
    'Info/0x7ba9', 'WritingApp', 'TrackEntry(type 17)', 'TrackUID', 'SEI', 'Block(track 2)', '0x1254c367', '<after-segment>',
  ]],
])('%s', (_kind, original, description, removed) => {
  test('loses what the camera wrote, and keeps its length and every picture where it was', async () => {
    const result = await stripped(original)
    expect(result).toMatchObject({ ...description, video: true, changed: true })
    expect([...result.removed].sort()).toEqual([...removed].sort())
    // Shows that the secrets were there to lose, without which the next check could pass on an
    // empty fixture. Running after the strip, it also shows that the input was not written to.
    expect(textOf(original)).toMatch(SECRETS)
    expect(textOf(result.out)).not.toMatch(SECRETS)
    const pictures = join(SILENCE, SLICE)
    expect(result.out.length).toBe(original.length)
    expect(textOf(result.out).indexOf(textOf(pictures))).toBe(textOf(original).indexOf(textOf(join(MESSAGE, SLICE))))
    expect(textOf(result.out).lastIndexOf(textOf(SLICE))).toBe(textOf(original).lastIndexOf(textOf(SLICE)))
  })

  test('finds nothing left to do the second time', async () => {
    const { out } = await stripped(original)
    const again = await stripped(out)
    // `toBe` asks for the same object: with nothing to patch, `stripVideoMeta` hands its input
    // back instead of a copy.
    expect(again.out).toBe(out)
    expect(again).toMatchObject({ changed: false, removed: [] })
    expect(await Promise.all([original, out].map(isVideoMetadataFree))).toEqual([false, true])
  })

  test('comes out the same from a file, which is never loaded whole', async () => {
    // The blob is given no type, so the type checked below has to come from the plan's `mime`. A
    // blob also takes the path that joins slices and patched runs, which must yield the same bytes
    // as the array path.
    const file = new Blob([original as BlobPart])
    const result = await stripVideoMeta(file)
    if (!result.ok) throw new Error(result.err)
    expect(result.out.type).toBe(description.mime)
    expect(new Uint8Array(await result.out.arrayBuffer())).toEqual((await stripped(original)).out)
  })
})

const video = (chunks: number[], sizes: number[], more = {}) => track({ id: 1, handler: 'vide', entry: avc1(), chunks, sizes, ...more })
const whole = [MEDIA]
const plain = (...extra: Uint8Array[]) => movie(SLICE, [video(whole, [SLICE.length])], { extra })
const tracks = (...entries: Uint8Array[]) => element(0x1654ae6b, ...entries)
const webm = (...content: Uint8Array[]) => join(EBML, element(0x18538067, ...content))
const cluster = (...content: Uint8Array[]) => element(0x1f43b675, ...content)
const avc = tracks(entry(1, 1, 'V_MPEG4/ISO/AVC', AVC))

// Pairs the expected reason with bytes that provoke it. `sample-outside-mdat` stands twice because
// a sample can begin before the media or end one byte behind it.
test.each([
  ['not-video', join('GIF89a', '\0'.repeat(20))],
  ['truncated', plain().subarray(0, MEDIA + 4)],
  ['image-brand', join(ftyp('heic'), plain())],
  ['no-moov', join(ftyp(), box('mdat', SLICE))],
  ['multi-moov', join(plain(), box('moov'))],
  ['compressed-moov', plain(box('cmov', 'x'))],
  ['bad-box', plain(join(u32(7), 'udta'))],
  ['external-data', movie(SLICE, [video(whole, [SLICE.length], { dataFlags: '\0\0\0\0' })])],
  ['encrypted', movie(SLICE, [track({ id: 1, handler: 'soun', entry: sound('enca', 2, 16), chunks: whole, sizes: [4] })])],
  ['sample-outside-mdat', movie(SLICE, [video([MEDIA - 8], [SLICE.length])])],
  ['sample-outside-mdat', movie(SLICE, [video(whole, [SLICE.length + 1])])],
  // A forged size must not keep what another track hid.
  ['chunk-overlap', movie(join(SLICE, SLICE), [
    video(whole, [2 * SLICE.length]), track({ id: 2, handler: 'meta', entry: full('mett'), chunks: [MEDIA + SLICE.length], sizes: [4] }),
  ])],
  ['bad-nal', movie(join(SLICE, 'x'), [video(whole, [SLICE.length + 1])])],
  ['moof-before-moov', join(ftyp(), box('moof', full('mfhd', u32(1))), plain().subarray(24))],
  ['not-webm', join(element(0x1a45dfa3, element(0x4282, 'mkv')), element(0x18538067))],
  ['no-segment', join(EBML, element(0x1f43b675))],
  ['cluster-before-tracks', webm(cluster(), avc)],
  ['laced-video', webm(avc, cluster(block(1, SLICE, '\x82')))],
  ['content-encoding', webm(tracks(entry(1, 1, 'V_MPEG4/ISO/AVC', AVC, element(0x6d80, 'x'))))],
  ['track-operation', webm(tracks(entry(1, 1, 'V_VP9', element(0xe2, 'x'))))],
  ['bad-element', webm(avc, open(0x1254c367, 'Tags'))],
])('refuses what it cannot prove clean: %s', async (err, bytes) => {
  expect(await stripVideoMeta(bytes)).toEqual({ ok: false, err })
  expect(await isVideoMetadataFree(bytes)).toBe(false)
})

test('keeps zeros behind the last unit of a picture, and a fragment’s own samples alone', async () => {
  const padded = join(SLICE, '\0\0\0')
  expect((await stripped(movie(padded, [video(whole, [padded.length])]))).gap).toBe(0)

  // The movie itself has no samples. `trex` gives track 1 a default sample size, so the `trun` of
  // a fragment can leave the size out.
  const start = movie('', [video([], [])], { extra: [box('mvex', full('trex', u32(1), u32(1), u32(0), u32(SLICE.length), u32(0)))] })
  const fragment = (id: number, offset: number) =>
    box('traf', box('tfhd', '\0\x02\0\0', u32(id)), box('trun', '\0\0\0\x01', u32(1), u32(offset)))
  // Offsets have a fixed width, so fragments built with 0 measure the same as the final ones; the
  // 8 are the header of the `moof`. Another 8 below step over the `mdat` header.
  const length = join(fragment(1, 0), fragment(2, 0)).length + 8
  const moof = box('moof', fragment(1, length + 8), fragment(2, length + 8 + SLICE.length))
  // Track 2 is not in the movie, so its fragment goes and the `x` bytes it pointed at become
  // zeros, which makes the gap one slice long.
  const { out, gap, removed } = await stripped(join(start, moof, box('mdat', SLICE, 'x'.repeat(SLICE.length))))
  expect({ gap, removed }).toMatchObject({ gap: SLICE.length, removed: expect.arrayContaining(['traf#2']) })
  expect(textOf(out)).toContain(textOf(SLICE) + '\0'.repeat(SLICE.length))
})

test('measures uncompressed sound by its layout, since its table counts samples', async () => {
  const pcm = (entryOf: Uint8Array, perChunk: number) =>
    movie('s'.repeat(4000), [track({ id: 1, handler: 'soun', entry: entryOf, chunks: whole, sizes: [], perChunk, constant: 1 })], { brand: 'qt  ' })
  // 100 samples of 2 channels at 2 bytes each take 400 bytes; the other 3600 belong to no sample.
  expect((await stripped(pcm(sound('twos', 2, 16), 100))).gap).toBe(4000 - 400)
  // `ima4` packs 64 samples of a channel into 34 bytes: 640 samples make 10 packets, 340 bytes.
  expect((await stripped(pcm(sound('ima4', 1, 16), 640))).gap).toBe(4000 - 340)
  // Of an unknown kind all stays up to the next chunk.
  expect((await stripped(pcm(sound('????', 1, 16), 640))).gap).toBe(0)
})

test('a live recording that broke off keeps what was whole', async () => {
  const live = (end: Uint8Array) => join(EBML, open(0x18538067, info(), avc, open(0x1f43b675, element(0xe7, '\0'), block(1, SLICE), end)))
  const { out, removed } = await stripped(live(block(1, join(SLICE, 'place')).subarray(0, 20)))
  expect(removed).toContain('<trailing>')
  // The 20 cut bytes become a single Void element: id `\xec`, the size 18 as `\x92` (0x80 | 18),
  // then 18 zeros.
  expect(textOf(out)).toContain(textOf(block(1, SLICE)) + '\xec\x92' + '\0'.repeat(18))
  const chained = await stripped(live(join(EBML, 'a second one')))
  expect(chained.removed).toContain('<chained>')
  expect(textOf(chained.out)).not.toContain('a second one')
})

const segment = (marker: string, content: string) => join(`\xff${marker}`, u16be(content.length + 2), content)
const photo = (...notes: Uint8Array[]) =>
  join('\xff\xd8', segment('\xe0', 'JFIF\0\x01\x02\0\0\x01\0\x01\0\0'), ...notes, segment('\xee', 'Adobe\0dABCDE'), segment('\xda', 'scan'), 'data\xff\0\xff\xd0more\xff\xd9')
const noted = join(photo(segment('\xe1', 'Exif\0\0GPS 52.5N'), segment('\xfe', 'place')), photo(segment('\xe1', '\0\0\0\0mjpg' + 'x'.repeat(32) + 'hidden')), 'behind')
test.each([
  ['MOV', movie(noted, [track({ id: 1, handler: 'vide', entry: box('jpeg', textOf(avc1().subarray(8, 86))), chunks: whole, sizes: [noted.length] })])],
  ['MKV', webm(tracks(entry(1, 1, 'V_MJPEG')), cluster(block(1, noted)))],
])('takes places out of every picture of a film made of photos, and leaves what tells how to show them: %s', async (_kind, bytes) => {
  const { out, removed } = await stripped(bytes)
  expect(textOf(out)).not.toMatch(SECRETS)
  expect(removed).toContain('JPEG/notes')
  const at = textOf(bytes).indexOf(textOf(noted))
  // The zeros trace the notes: `Exif\0\0GPS 52.5N` is 15 bytes, `place` 5, `hidden` and `behind` 6
  // each. The `mjpg` segment keeps its first 40 bytes, and the JFIF and Adobe segments stay whole.
  const kept = join(photo(segment('\xe1', '\0'.repeat(15)), segment('\xfe', '\0'.repeat(5))), photo(segment('\xe1', '\0\0\0\0mjpg' + 'x'.repeat(32) + '\0'.repeat(6))), '\0'.repeat(6))
  expect(textOf(out.subarray(at, at + noted.length))).toBe(textOf(kept))
  expect(await isVideoMetadataFree(out)).toBe(true)
})

test('leaves the mark of where a decoder may begin, alone or between start codes, and nothing that rides along', async () => {
  const mark = '\x06\x06\x01\xc4\x80'
  const message = (text: string) => join(u32(text.length), text)
  // The first message holds just the entry point. In the second a further message of type 5
  // follows, so its length no longer equals the stated size plus 3, and the whole of it becomes
  // filler.
  const media = join(message(mark), message('\x06\x06\x01\xc4\x05\x03GPS\x80'), SLICE)
  const { out } = await stripped(movie(media, [video(whole, [media.length])]))
  expect(textOf(out)).toContain(textOf(message(mark)))
  expect(textOf(out)).not.toContain('GPS')
  const frame = `\0\0\0\x01${mark}\0\0\0\x01\x65a picture`
  expect(textOf((await stripped(webm(tracks(entry(1, 1, 'V_MPEG4/ISO/AVC')), cluster(block(1, frame))))).out)).toContain(frame)
})

test('finds messages between start codes, where a recorder writes no lengths', async () => {
  // Behind the header byte of the message stand 9 bytes, which become type 3, size 6, six `\xff`
  // and the end mark `\x80`.
  const frame = join('\0\0\0\x01\x06GPS 52.5N\0\0\0\x01\x65a picture')
  const { out } = await stripped(webm(tracks(entry(1, 1, 'V_MPEG4/ISO/AVC')), cluster(block(1, frame))))
  expect(textOf(out)).toContain('\0\0\0\x01\x06\x03\x06\xff\xff\xff\xff\xff\xff\x80\0\0\0\x01\x65a picture')
  expect(await stripVideoMeta(webm(tracks(entry(1, 1, 'V_MPEG4/ISO/AVC')), cluster(block(1, 'no code'))))).toMatchObject({ err: 'bad-nal' })
})

// Up to 2 bytes there is no room for a message. 258 would need a payload of 255, whose length
// takes one byte more than is there, so an empty message `\x03\0` goes first and one of 253 bytes
// follows. At 259 the payload is 255 again, its length written as `\xff\0`.
test.each([
  [1, '\x80'], [2, '\xff\x80'], [3, '\x03\0\x80'], [4, '\x03\x01\xff\x80'], [257, `\x03\xfe${'\xff'.repeat(254)}\x80`],
  [258, `\x03\0\x03\xfd${'\xff'.repeat(253)}\x80`], [259, `\x03\xff\0${'\xff'.repeat(255)}\x80`],
])('fills %i bytes so that every decoder skips them', (length, bytes) => expect(textOf(_vsFiller(length))).toBe(bytes))
