/*
 * Checks that `open.nup()` shares no objects with `nup`: it overwrites the returned descriptor,
 * floor and progress, then compares the state with a clone taken beforehand.
 */
import { expect, test } from 'vitest'
import { open } from './debug.view.ts'
import { nup } from './state.ts'

test('whoever looks at the updater cannot change what it goes by', () => {
  nup.descriptor = { seq: 7, urgency: 0 }
  nup.floor = { epoch: 1, seq: 6, id: 'a'.repeat(32) }
  nup.progress = { state: 'download', got: 1, total: 9 }
  const before = structuredClone(nup)
  const { descriptor, floor, progress } = open.nup()
  Object.assign(descriptor!, { urgency: 2, outdated: true })
  Object.assign(floor!, { seq: 0 })
  Object.assign(progress!, { state: 'ready' })
  expect(nup).toEqual(before)
})
