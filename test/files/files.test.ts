// @module-tag long
import { afterAll, beforeAll, expect, test } from 'vitest'
import { PATIENCE_MS } from '../steps.ts'
import type { FileTools } from './page.ts'
import { openPair, openTools } from './pair.ts'

declare const files: FileTools

let pair: Awaited<ReturnType<typeof openPair>>
beforeAll(async () => void (pair = await openPair()))
afterAll(() => pair?.end())

const patience = { timeout: 2 * PATIENCE_MS }

test('20 MB reach the other browser as they were, though both pages are reloaded and a relay goes on the way', async () => {
  const { anna, bert, relays } = pair
  const sent = await anna.evaluate(() => files.send(20))
  await expect.poll(() => anna.evaluate(() => files.state()), patience).toMatchObject({ kind: 'sending', percent: expect.toSatisfy((done) => done > 10) })
  for (const page of [anna, bert]) {
    await page.reload()
    await openTools(page)
  }
  await relays[1]!.stop()
  await expect.poll(() => bert.evaluate(() => files.state()), patience).toEqual({ kind: 'offered' })
  expect(await anna.evaluate(() => files.state())).toEqual({ kind: 'here' })

  await bert.evaluate(() => files.fetch())
  await expect.poll(() => bert.evaluate(() => files.state()), patience).toEqual({ kind: 'here' })
  expect(await bert.evaluate(() => files.digest())).toBe(sent)
}, 6 * PATIENCE_MS)
