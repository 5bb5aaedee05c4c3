import { expect, test } from 'vitest'
import { dec, enc } from '../../base/bytes.ts'
import { fileOf } from '../receiving/described.ts'
import { fitName, metaOf } from './described.ts'

test.each([
  ['letters', 'a'.repeat(240) + '.docx'],
  ['pictures of two halves each', '🍏'.repeat(120) + '.docx'],
])('a long name keeps its ending on both sides: %s', (_, name) => {
  const sent = metaOf({ bytes: new Blob(['x']), name, mime: 'text/plain' })['name'] as string
  for (const fitted of [sent, fileOf({ name }).name!, fitName(name)]) {
    expect(fitted).toMatch(/\.docx$/)
    expect(fitted.length).toBeLessThanOrEqual(200)
    expect(dec(enc(fitted))).toBe(fitted)
  }
})
