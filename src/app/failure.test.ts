// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { showBootError, showLoadingCover } from './failure.view.ts'

it('what says that the start failed takes the place of what said that it goes on', () => {
  showLoadingCover()
  showBootError()
  expect([...document.body.children].map(({ id }) => id)).toEqual(['bootErr'])
})
