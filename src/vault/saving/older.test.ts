import { readFileSync } from 'node:fs'
import { beforeAll, expect, it } from 'vitest'
import { unhex } from '../../base/bytes.ts'
import { coreInit } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import { openRecord, parseRecord } from '../record/record.ts'
import { loadInner, stateToInner } from './inner.ts'

/** As version 0.2 left it in the stores of a browser; never made anew. */
const { secret, me, peer, record } = JSON.parse(readFileSync(new URL('account-of-0.2.json', import.meta.url), 'utf8')) as Record<string, string>
beforeAll(() => coreInit())

it('an account that an earlier build stored opens with everything in it, and is written as it was', () => {
  const text = openRecord(parseRecord(record)!, unhex(secret!))
  loadInner(text)
  const { contacts, sendCtr, sessions, outbox } = state
  expect([state.myKey, Object.keys(contacts), sendCtr[peer!], sessions[peer!]!.length > 100, outbox.at(-1)!.text]).toEqual([me, [peer, 'saved'], 5, true, 'waits'])
  expect(contacts[peer!]).toMatchObject({
    name: 'Friend 1', draft: 'half a word', muted: true, peerPqGen: 2, sx: { ok: true },
    messages: [{ text: 'Ключ под синим горшком 🌵', sctr: 4, read: true }, { text: 'found it', rctr: 2, reply: { id: 'm1' } }],
  })
  expect(contacts['saved']).toMatchObject({ archSeq: 3, messages: [{ text: 'a note' }] })
  const [before, after] = [JSON.parse(text), JSON.parse(stateToInner())] as Record<string, unknown>[]
  // What later builds remember besides has a field of its own.
  expect(Object.fromEntries(Object.keys(before!).map((name) => [name, after![name]]))).toEqual(before)
})
