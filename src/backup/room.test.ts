// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { run } from '../state/run.ts'
import { screens } from './ports.ts'
import { wire } from './room.view.ts'

test('a page that takes an account in asks before it is left, but not once everything was erased from another tab', () => {
  document.body.innerHTML = readFileSync('page/codes.html', 'utf8')
  wire()
  screens.holdPage(true)
  const asks = (): boolean => {
    const event = new Event('beforeunload', { cancelable: true }) as BeforeUnloadEvent
    window.onbeforeunload!(event)
    return event.defaultPrevented
  }
  expect(asks()).toBe(true)
  run._wiped = true
  expect(asks()).toBe(false)
})
