// @vitest-environment happy-dom
import { beforeAll, expect, test, vi } from 'vitest'
import { useLanguage } from '../../base/text.ts'
import { coreInit } from '../../core/index.ts'
import { tellNames } from '../now.ts'
import type { NamesRoom, OwnName } from '../types.ts'
import { makeNicks } from './nicks.view.ts'
import { makeNameCard, openName } from './open.view.ts'
import { standIn } from './sheet.view.ts'

beforeAll(async () => {
  await coreInit()
  standIn(async () => ({ personOf: () => undefined, resolveName: async () => ({ kind: 'grace', meta: {} }) }) as unknown as NamesRoom)
  makeNicks()
  makeNameCard()
})

test.each<[OwnName['state'], sheet: string]>([
  ['lease', 'mNicks'], ['grace', 'mNicks'], ['lapsed', 'mNicks'],
  // Nobody knows yet whose it will be.
  ['registering', 'mNameOpen'],
])('an own username opens as one’s own: %s', async (state, sheet) => {
  tellNames({ network: 'ready', names: [{ label: 'annabel', zone: 'nick', state, reach: 'accept', about: '', autoRenew: true, expiresAt: 1_800_000_000 }] })
  for (const open of document.querySelectorAll('.modal.show')) open.classList.remove('show')
  await openName('@annabel')
  expect([...document.querySelectorAll('.modal.show')].map(({ id }) => id)).toEqual([sheet])
})

test('of a name that nobody can renew any more one reads from when on it is free', async () => {
  useLanguage('en')
  tellNames({ network: 'ready', names: [] })
  const found = { kind: 'closed', meta: { warn: ['expired'], releaseAt: Date.UTC(2027, 0, 15, 12) } }
  standIn(async () => ({ personOf: () => undefined, resolveName: async () => found }) as unknown as NamesRoom)
  await openName('@annabel')
  await vi.waitFor(() => expect(document.querySelector('#mNameOpen .warn')?.textContent?.trim()).toMatch(/^Will be released on .*2027$/))
})
