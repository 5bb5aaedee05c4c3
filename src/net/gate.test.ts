import { expect, test, vi } from 'vitest'
import { applyGate, closedBy, type ChannelFacts } from './gate.ts'
import * as ranking from './ranking.ts'
import * as transport from './transport.ts'
import type { RelayEntry } from './types.ts'

vi.mock('./ranking.ts', { spy: true })
vi.mock('./transport.ts', { spy: true })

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

test('the others keep their sockets until an overlay that came back has held, though it fills the few that are planned', () => {
  const relay = (url: string): RelayEntry => {
    const channel = () => ({ manualClose: false, ready: () => true, close() { this.manualClose = true } })
    return { url, idCh: channel(), anonCh: channel() } as unknown as RelayEntry
  }
  const [overlay, other] = [relay('overlay'), relay('other')]
  vi.spyOn(ranking, 'capOn').mockReturnValue(true)
  vi.spyOn(ranking, 'relayPlan').mockReturnValue({ active: new Set(['overlay']) } as never)
  const step = vi.spyOn(transport, 'policyStep')
  for (const [action, closed] of [['leave', false], ['park', true]] as const) {
    step.mockReturnValue({ secondary: [other], action, due: 0 })
    applyGate([overlay, other])
    expect([overlay.idCh.manualClose, other.idCh.manualClose]).toEqual([false, closed])
  }
})
