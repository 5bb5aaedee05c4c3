import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { coreInit } from '../core/index.ts'
import { neighbours } from '../messaging/ports.ts'
import { recordWentBack } from '../state/news.ts'
import { clearRun } from '../state/run.ts'
import { state } from '../state/state.ts'
import type { GroupRecord } from '../state/types.ts'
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

test('nor does it use up the numbers of what is said in groups, or ask all members again each time', () => {
  const g = { sendCtr: 1, roster: [], messages: [] } as unknown as GroupRecord
  state.groups = { a: g }
  const numbers = [true, true, true].map((isHearsay) => {
    neighbours.recordPutBack(isHearsay)
    return g.sendCtr
  })
  state.groups = {}
  expect(new Set(numbers).size).toBe(1)
})
