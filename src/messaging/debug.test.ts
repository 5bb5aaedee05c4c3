import { expect, test } from 'vitest'
import { state } from '../state/state.ts'
import { open } from './debug.view.ts'
import { memory } from './memory.ts'

test('what is open in any browser does not tell whether somebody is known here', () => {
  const [anna, stranger] = ['a'.repeat(64), 'b'.repeat(64)]
  state.contacts[anna] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [], caps: 3 }
  state.outFrames[anna] = [{ pr: 1 }]
  memory.tdWhy.set(anna, { w: 'no relay', t: 0 })
  const askAll = (who: string) => Object.fromEntries(Object.entries(open).map(([name, member]) => [name, (member as (who: string) => unknown)(who)]))
  expect([askAll(anna), askAll('Anna')]).toEqual([askAll(stranger), askAll('Nobody')])
})
