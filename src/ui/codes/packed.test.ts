import { expect, it } from 'vitest'
import { enc, gConcat } from '../../base/bytes.ts'
import { packFile, unpackFile } from './packed.ts'

const bytes = enc('what it holds')

it('a file keeps its bytes, its type and its name up to 200 letters', () => {
  const payload = packFile({ name: 'ж'.repeat(300), type: 'text/plain' }, bytes)
  // Two bytes a letter, lowest byte first.
  expect([...payload.subarray(0, 3)]).toEqual([0x46, 431 & 0xff, 431 >> 8])
  expect(unpackFile(payload)).toEqual({ name: 'ж'.repeat(200), mime: 'text/plain', bytes })
  expect(unpackFile(packFile({ name: '', type: '' }, bytes))).toEqual({ name: 'file', mime: 'application/octet-stream', bytes })
})

it('a file with a broken description still comes; another payload is none', () => {
  expect(unpackFile(gConcat(Uint8Array.of(0x46, 2, 0), enc('{]'), bytes))).toMatchObject({ name: 'file', bytes })
  expect(unpackFile(enc('Swss://r1.example.org'))).toBeUndefined()
})
