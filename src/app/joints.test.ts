import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { coreInit } from '../core/index.ts'
import { neighbours } from '../messaging/ports.ts'
import { recordWentBack } from '../state/news.ts'
import { clearRun } from '../state/run.ts'
import { joinFloors } from './joints.ts'

beforeAll(async () => {
  await coreInit()
  joinFloors()
})
beforeEach(clearRun)

test('whoever says again and again that this is an old copy keeps nobody from taking names; a device that finds out itself is always heard', () => {
  const heard = vi.fn()
  recordWentBack.on(heard)
  for (const isHearsay of [true, true, undefined, true]) neighbours.recordPutBack(isHearsay)
  clearRun()
  neighbours.recordPutBack(true)
  expect(heard.mock.calls).toEqual([[{ isHearsay: true }], [{ isHearsay: false }], [{ isHearsay: true }]])
})
