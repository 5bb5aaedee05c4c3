// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { beforeEach, expect, test } from 'vitest'
import { coreInit } from '../core/index.ts'
import { clearState, state } from '../state/state.ts'
import type { Contact } from '../state/types.ts'
import { callChanged, setActiveCall, type CallRecord } from './record.ts'
import { wireCalls } from './screen.view.ts'

const el = (id: string) => document.getElementById(id)!
function show(more: Partial<CallRecord>): CallRecord {
  const call: CallRecord = {
    key: 'ab'.repeat(32), callId: new Uint8Array(16), dir: 'in', state: 'active', done: false, peerPresent: true, recovering: false, _rx: 1,
    muted: false, minimized: false, startedAt: Date.now(), end() {}, ...more,
  }
  setActiveCall(call)
  callChanged.emit()
  return call
}

beforeEach(async () => {
  await coreInit()
  clearState()
  document.body.innerHTML = `<input id="text">${readFileSync('page/calls.html', 'utf8')}`
  wireCalls()
})

test('a call that is not over stays on the screen, folded or not, though its person is gone from the record', () => {
  const shown = () => [el('callOverlay'), el('callMini')].map(({ hidden }) => !hidden)
  show({})
  expect(shown()).toEqual([true, false])
  el('callMute').click()
  expect(shown()).toEqual([true, false])
  el('callMin').click()
  expect([shown(), el('cmName').textContent]).toEqual([[false, true], el('callName').textContent])
  setActiveCall(null)
  callChanged.emit()
  expect(shown()).toEqual([false, false])
})

test('whoever answers by keyboard stays in the call’s screen, and gets back to where they were', () => {
  state.contacts['ab'.repeat(32)] = { name: 'Anna', sign: new Uint8Array(32), lastSeen: 0, unread: 0, messages: [] } as unknown as Contact
  el('text').focus()
  const call = show({ state: 'ringing_in' })
  expect(document.activeElement).toBe(el('callOverlay'))
  el('callAccept').focus()
  call.state = 'connecting'
  callChanged.emit()
  expect(document.activeElement).toBe(el('callOverlay'))
  el('callMute').focus()
  call.state = 'active'
  callChanged.emit()
  expect(document.activeElement).toBe(el('callMute'))
  setActiveCall(null)
  callChanged.emit()
  expect(document.activeElement).toBe(el('text'))
})
