/*
 * Pins the picture list by count, order and spelling: the names must be 280 different ones with a
 * known hash, and the manifest must run from e001 to e280.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { PICTURES, pictureFiles } from './pictures.ts'

test('every picture shows for ever what it showed when somebody learnt their code by it', () => {
  expect(new Set(PICTURES).size).toBe(280)
  expect(createHash('sha256').update(PICTURES.join()).digest('hex').slice(0, 16)).toBe('75bc45ef3aafc7e9')
  const { ids } = JSON.parse(pictureFiles().get('emoji/manifest.json')!) as { ids: { id: string }[] }
  expect([ids.length, ids[0]!.id, ids.at(-1)!.id]).toEqual([280, 'e001', 'e280'])
})
