import { expect, test } from 'vitest'
import { jpeg, join, latin1, segment, SOI, tiff } from '../../media/image/pictures.fixture.ts'
import { avRawPassthrough } from './own.ts'

const file = (bytes: Uint8Array, type = 'image/jpeg') => new Blob([bytes as BlobPart], { type })
const taken = join(SOI, segment(0xe1, join('Exif\0\0', tiff(1))), segment(0xfe, 'Berlin, 12 May'), jpeg(64, 64).subarray(2))

test('where a browser spoils what is drawn, a small picture is taken as it is, without what its camera wrote', async () => {
  const bytes = (await avRawPassthrough(file(taken)))!
  expect(bytes).toEqual(jpeg(64, 64))
})

test.each<[string, Blob]>([
  ['of another type', file(taken, 'image/gif')],
  ['that is none', file(latin1('<svg onload="alert(1)">'.repeat(9)))],
  ['that is too large to be shown', file(jpeg(1025, 64))],
  ['that weighs too much', file(new Uint8Array(307_201))],
])('a picture %s is not', async (_what, picture) => {
  expect(await avRawPassthrough(picture)).toBeUndefined()
})
