import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { coreInit } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { wireIn, wireOut } from './layer.ts'

vi.mock('../../vault/index.ts', async (load) => ({ ...(await load<object>()), save() {} }))

const [ANNA, BERT] = ['a'.repeat(64), 'b'.repeat(64)]
let peer: Contact
beforeAll(() => coreInit())
beforeEach(() => clearState())

/** What `me` and the other person seal for each other under one secret. */
function between(me: string, other: string): void {
  state.myKey = me
  peer = { name: '', lastSeen: 0, unread: 0, messages: [], psk: 'c'.repeat(64), pskStrong: true }
  state.contacts = { [other]: peer }
}

test.each([[ANNA, BERT], [BERT, ANNA]])('only somebody who holds the secret confirms it, not who sends our own bytes back', (me, other) => {
  for (let i = 0; i < 20; i++) {
    between(me, other)
    const mine = wireOut(other, enc('hello'))
    expect([wireIn(other, mine), peer.pskOk, peer.verified]).toEqual([{ payload: enc('hello'), psk: true }, undefined, undefined])
    between(other, me)
    const theirs = wireOut(me, enc('hi'))
    between(me, other)
    expect([wireIn(other, theirs), peer.pskOk, peer.verified]).toEqual([{ payload: enc('hi'), psk: true }, true, true])
  }
})

test('an old text that opens with the secret does not say that its author still has it', () => {
  between(ANNA, BERT)
  const old = wireOut(BERT, enc('hi'))
  between(BERT, ANNA)
  peer.peerPskT = ''
  expect([wireIn(ANNA, old), peer.pskOk]).toEqual([{ payload: enc('hi'), psk: true }, undefined])
})
