import { expect, test } from 'vitest'
import { shownPath, siteCardArmed, siteCardView } from './site-card.ts'

test('the card of a site signs nobody in who did not ask for it, and takes no press of half a second before', () => {
  expect([siteCardView(false, true), siteCardView(true, false), siteCardView(true, true)].map(({ login, warn, label }) => [login, warn, label]))
    .toEqual([[false, false, 'site.open'], [false, false, 'site.open'], [true, true, 'site.signIn']])
  expect([siteCardArmed(1000, 1499), siteCardArmed(1000, 1500)]).toEqual([false, true])
  expect([shownPath('/'), shownPath('/bread'), shownPath('/'.padEnd(400, 'a')).length]).toEqual(['', '/bread', 301])
})
