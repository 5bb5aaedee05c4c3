import { expect, test } from 'vitest'
import { HOUR_MS } from '../../base/time.ts'
import { clearState, state } from '../../state/state.ts'
import type { Message } from '../../state/types.ts'
import { cameBack, noteWhatWaits } from '../absence.ts'
import type { WindowPlan } from '../polling/plan.ts'
import { incoming } from './arrival.ts'
import { noteReturn } from './waited.ts'

const ANNA = 'a'.repeat(64)

test('texts and missed calls of an absence bear no time of their own, and what answers a word said since does', () => {
  clearState()
  state.sessions[ANNA] = Uint8Array.of(1)
  state._sidC[ANNA] = '01'
  const messages: Message[] = []
  state.contacts[ANNA] = { name: 'Anna', lastSeen: 0, unread: 0, messages }
  const comes = (more: Partial<Message> = {}): boolean => {
    messages.push({ who: 'them', ts: Date.now(), id: `m${messages.length}`, ...more })
    incoming(ANNA)
    return !!messages.at(-1)!.waited
  }
  expect(comes()).toBe(false)
  cameBack(8 * HOUR_MS)
  noteReturn(8 * HOUR_MS)
  expect([comes(), comes({ who: 'call', outcome: 'missed' })]).toEqual([true, true])
  messages.push({ who: 'me', text: 'I am up', ts: Date.now(), id: 'mine' })
  // Over a slow network it was written before the relays gave out what waits there.
  expect(comes()).toBe(true)
  noteWhatWaits([{ k: ANNA, sd: '01', ctrs: [], near: 0, got: new Set<number>(), deferred: false } as unknown as WindowPlan])
  expect(comes()).toBe(false)
})
