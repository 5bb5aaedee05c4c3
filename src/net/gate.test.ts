import { expect, test } from 'vitest'
import { closedBy, type ChannelFacts } from './gate.ts'

const usual: ChannelFacts = { barred: false, call: false, group: 'open', planned: true, probing: false, resting: false }

test.each<[string, Partial<ChannelFacts>, ReturnType<typeof closedBy>]>([
  ['an ordinary relay is open', {}, null],
  ['a call keeps its channel', { call: true, group: 'park', planned: false }, null],
  ['not even a call may leave the overlay', { call: true, barred: true }, 'barred'],
  ['the second group rests', { group: 'park' }, 'standby'],
  ['until all is clear, who rests stays at rest', { group: 'leave', resting: true }, 'standby'],
  ['and who is open stays open', { group: 'leave' }, null],
  ['others are quicker', { planned: false }, 'spare'],
  ['the probe may open it for a while', { planned: false, probing: true }, null],
  ['but opens only what it measures', { planned: false, probing: true, resting: true }, 'spare'],
])('%s', (_, facts, reason) => {
  expect(closedBy({ ...usual, ...facts })).toBe(reason)
})
