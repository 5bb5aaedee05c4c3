// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { texts } from '../base/texts/index.ts'
import { showBootError, showLoadingCover } from './failure.view.ts'

it('a start that fails before its words came is told by the page itself, not in keys', () => {
  const { 'boot.failTitle': title } = texts
  // As in a deployed page, which brings none along.
  delete texts['boot.failTitle']
  showBootError()
  expect(document.body.textContent).toBe('')
  texts['boot.failTitle'] = title!
})

it('what says that the start failed takes the place of what said that it goes on', () => {
  showLoadingCover()
  showBootError()
  expect([...document.body.children].map(({ id }) => id)).toEqual(['bootErr'])
})
