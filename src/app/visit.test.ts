// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { device } from '../base/device.ts'
import { beginVisit } from './visit.view.ts'

test('nobody can call a new account, also where its first page closes, or a second tab opens, as soon as it is stored', () => {
  beginVisit(false)
  beginVisit(true)
  expect(device.isOn('zelna_calls')).toBe(false)
})

test('an account from before that setting still rings', () => {
  device.remove('zelna_calls')
  beginVisit(true)
  expect(device.isOn('zelna_calls')).toBe(true)
})
