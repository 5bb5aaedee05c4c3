import { expect, test, vi } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { coreInit } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import { wireOut } from '../payload/layer.ts'
import { msgDelBody, msgDelHash } from '../payload/retract.ts'
import { plugNeighbours } from '../ports.ts'
import { handleMsgDelete } from './controls.ts'
import { lockPush } from './locked.ts'
import { retryLocked } from './retry-locked.ts'

const PEER = 'a'.repeat(64)

test('closed texts of two sessions share a counter, and each request deletes its own', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {}) // There is no account to save.
  await coreInit()
  clearState()
  const c = state.contacts[PEER] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [], psk: 'b'.repeat(64) }
  plugNeighbours({
    deleteSingleMessage: async (key, gone) => {
      state.contacts[key]!.messages = state.contacts[key]!.messages.filter((m) => m !== gone)
    },
  })
  lockPush(PEER, wireOut(PEER, enc('first')), 12, undefined)
  for (const text of ['old', 'kept', 'new']) lockPush(PEER, wireOut(PEER, enc(text)), 13, undefined)
  for (const text of ['new', 'old']) await handleMsgDelete(PEER, msgDelBody(13, msgDelHash({ text }), true)!)
  await retryLocked(PEER)
  expect(c.messages.flatMap((m: { who: string; text?: string }) => (m.who === 'them' ? m.text : []))).toEqual(['first', 'kept'])
  expect(state.contacts[PEER]!.lockQ).toBeUndefined()
})
