/*
 * Checks that videos are recognised by their first bytes, and that their names, types and
 * placeholders come out as they should. Small builders make just enough of a header for each
 * container, and a table runs them through `vidClassify` together with a declared type. The
 * expected verdicts are an object that allows stripping, a refusal, or null for what goes on as a
 * plain file.
 */
import { expect, test } from 'vitest'
import { join, latin1 } from '../image/pictures.fixture.ts'
import { vidClassify, vidLooksVideo } from './classify.ts'
import { vidSniffMime } from './sniff.ts'
import { vidCleanName, vidIsVideo, vidSaveName } from './names.ts'
import { vidThB64, vidThBytes, vidThEncode } from './placeholder.ts'

/**
 * The size 0x18 is 24: eight bytes of header, four of brand, four of zeros and eight of further
 * brands.
 */
const ftyp = (brand: string) => latin1(`\0\0\0\x18ftyp${brand}\0\0\0\0isommp42`)
const ebml = latin1('\x1a\x45\xdf\xa3\x9f\x42\x86\x81\x01\x42\x82\x84webm')
/**
 * Each packet is 188 bytes long and begins with 0x47. `_vidSync` wants at least four in a row, so
 * five are enough and two are not.
 */
const packets = (count: number) => latin1(`\x47${'\0'.repeat(187)}`.repeat(count))
/**
 * The little-endian size is 64 and `inside` begins at byte 30, where the search for a picture
 * starts. With nothing inside, the 70 bytes hold the whole header, so the answer is a definite no.
 */
const asf = (inside: string) => join('\x30\x26\xb2\x75\x8e\x66\xcf\x11\xa6\xd9\0\xaa\0\x62\xce\x6c', '\x40\0\0\0\0\0\0\0', '\0'.repeat(6), inside, '\0'.repeat(40))
const strip = (audioish = false) => ({ strip: true, audioish })

// In the text cut inside a letter, the three-byte letter begins at byte 1023 and the check ends at
// 1024. Running out of bytes there still counts as text, so even a declared video type gives null.
test.each([
  ['MP4', ftyp('isom'), '', strip()],
  ['MP4 that calls itself a photo', ftyp('isom'), 'image/jpeg', strip()],
  ['a sound file', ftyp('M4A '), 'audio/mp4', strip(true)],
  ['a sound file that calls itself a video', ftyp('M4A '), 'video/mp4', strip()],
  ['a photo in the same container', ftyp('heic'), '', null],
  ['WebM', ebml, '', strip()],
  ['WebM of sound', ebml, 'audio/webm; codecs=opus', strip(true)],
  ['a text with a box’s name in it', latin1('Be free of worries'), '', null],
  ['a text cut inside a letter', join('a'.repeat(1023), '\xe2\x82\xac'), 'video/mp4', null],
  ['AVI', latin1('RIFF\0\0\0\0AVI LIST'), 'text/plain', { refuse: 'AVI' }],
  ['a broadcast stream', packets(5), '', { refuse: 'MPEG-TS' }],
  ['two packets that could be chance', packets(2), '', null],
  ['FLV with sound alone', latin1('FLV\x01\x04\0\0\0\x09\0\0\0\0'), '', null],
  ['FLV', latin1('FLV\x01\x05\0\0\0\x09\0\0\0\0'), '', { refuse: 'FLV' }],
  ['WMV', asf('\xc0\xef\x19\xbc\x4d\x5b\xcf\x11\xa8\xfd\0\x80\x5f\x5c\x44\x2b'), '', { refuse: 'WMV/ASF' }],
  ['WMA', asf(''), '', null],
  ['Ogg with a picture', latin1('OggS\0\x02\0\0\0\0\0\0\x80theora'), '', { refuse: 'Ogg' }],
  ['Ogg', latin1('OggS\0\x02\0\0\0\0\0\0OpusHead'), 'audio/ogg', null],
  ['Ogg that calls itself a video', latin1('OggS\0\x02\0\0\0\0\0\0OpusHead'), 'video/ogg', { refuse: 'Ogg' }],
  ['anything that calls itself a video', latin1('\0\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0a\x0b'), 'video/mp4', { refuseStrip: 'not-video' }],
  ['anything', latin1('\0\x01\x02\x03\x04\x05\x06\x07\x08\x09\x0a\x0b'), 'video/mp2t', null],
])('knows a video by its bytes: %s', (_case, head, mime, verdict) => expect(vidClassify(head, mime)).toEqual(verdict))

test('finds a picture track in the middle of bytes', () => {
  // `vide` has to stand exactly 12 bytes after the start of `hdlr`: four for the name and eight
  // between.
  expect(vidLooksVideo(latin1('....hdlr\0\0\0\0\0\0\0\0vide'))).toBe(true)
  expect(vidLooksVideo(latin1('....hdlr\0\0\0\0\0\0\0\0soun'))).toBe(false)
  expect(vidLooksVideo(latin1('..\x86\x85V_VP9...'))).toBe(true)
})

test('a video plays, and is saved, as what it is', () => {
  expect([ftyp('isom'), ftyp('qt  '), ftyp('avif'), ebml].map(vidSniffMime)).toEqual(['video/mp4', 'video/quicktime', null, 'video/webm'])
  expect(vidSaveName('\u202e4pm.exe', 'video/quicktime')).toBe('4pm.mov')
  expect(vidSaveName('', 'video/x')).toBe('video.mp4')
  expect(vidSaveName('...clip.MP4', 'video/webm')).toBe('clip.webm')
  expect(vidCleanName('a\u200b:*b ')).toBe('a_b')
  expect([{ mime: 'video/mp4; codecs=x' }, { mime: 'video/mp4', vnote: true }, { mime: 'video/avi' }].map(vidIsVideo)).toEqual([true, false, false])
})

test('the placeholder travels as text and comes back', () => {
  for (const [w, h, alpha] of [[100, 56, 255], [1, 100, 255], [100, 1, 90], [100, 100, 0]] as const) {
    // Every fourth byte is the alpha; the others follow a pattern that doesn't line up with the
    // pixels.
    const hash = vidThEncode(w, h, new Uint8ClampedArray(w * h * 4).map((_, i) => (i % 4 === 3 ? alpha : i % 251)))!
    expect(vidThBytes(vidThB64(hash)), `${w} × ${h}`).toEqual(hash)
  }
  expect([vidThBytes('<script>aaaaaaaaaaaaaaaaaaaa'), vidThBytes('a'.repeat(500)), vidThBytes(12)]).toEqual([null, null, null])
})
