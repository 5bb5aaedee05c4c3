/*
 * Checks how gather() joins shelves: which members it hands out, what it does with a name used
 * twice, and that getters stay getters.
 */
import { expect, test, vi } from 'vitest'
import { gather } from './gather.ts'

/**
 * Functions are equal only to themselves, so the results show which of the two was kept.
 */
const seed = () => 'secret'
const count = () => 1

test('hands out only what is open where no program drives the browser', () => {
  const shelves = { 'a.ts': { open: { count }, driven: { seed } } }
  expect(gather(shelves, false, vi.fn())).toEqual({ count })
  expect(gather(shelves, true, vi.fn())).toEqual({ count, seed })
})

test('says which two rooms use one name, and keeps the first', () => {
  const complain = vi.fn()
  expect(gather({ 'a.ts': { driven: { count } }, 'b.ts': { open: { count: seed } } }, true, complain)).toEqual({ count })
  expect(complain.mock.calls).toEqual([['count stands in a.ts and in b.ts']])
})

test('asks for a member that comes later each time', () => {
  let stage: (() => number) | undefined
  const members = gather({ 'a.ts': { open: { get stage() { return stage } } } }, false, vi.fn())
  // Reading twice matters: a value copied while gathering would stay undefined after the change.
  expect(members.stage).toBeUndefined()
  stage = count
  expect(members.stage).toBe(count)
})
