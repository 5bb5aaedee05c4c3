// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { hideSearchBar, wirePull } from './pull.view.ts'

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
const isShown = () => document.documentElement.classList.contains('searchrevealed')

beforeEach(() => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  document.body.innerHTML = '<input id="search"><div id="sideScroll"></div>'
  hideSearchBar()
  wirePull()
})

const ways: [string, () => void][] = [
  ['by keys', () => find('#search').focus()],
  ['with the wheel of a mouse', () => find('#sideScroll').dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }))],
]
test.each(ways)('in a narrow window the search of the chats opens without a finger: %s', (_name, open) => {
  expect(isShown()).toBe(false)
  open()
  expect(isShown()).toBe(true)
})
