// @vitest-environment happy-dom
import { afterAll, beforeAll, expect, test } from 'vitest'
import { useLanguage } from '../base/text.ts'
import { coreInit } from '../core/index.ts'
import { plugWorld, world } from '../net/index.ts'
import { nameWay, nameWays } from './index.view.ts'

/**
 * Taken before the tests plug their own lookup, so that afterAll can put this very function back.
 */
const { config } = world
beforeAll(async () => {
  await coreInit()
  useLanguage('en')
})
afterAll(() => plugWorld({ config }))

test('whoever comes for a username can look it up before any relay is there, on a page that has names', () => {
  plugWorld({ config: (name) => (name === 'ZELNA_NAMES' ? 'genesis' : '') })
  // The plain label needs the leading @, while `written` accepts the bare name and gives it back
  // with the @ added.
  expect([nameWay('@anna-bakes')?.label, nameWay('anna-bakes'), nameWays.written('anna-bakes')?.value]).toEqual(['Look up @anna-bakes', undefined, '@anna-bakes'])
  // With every setting empty, all three ways must stay silent.
  plugWorld({ config: () => '' })
  expect([nameWay('@anna-bakes'), nameWays.written('anna-bakes'), nameWays.hint()]).toEqual([undefined, undefined, undefined])
})
