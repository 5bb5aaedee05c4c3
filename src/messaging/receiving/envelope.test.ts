import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { enc, hex } from '../../base/bytes.ts'
import { coreInit } from '../../core/index.ts'
import { envelopeOf, initiate, person, write, type Person } from '../../core/people.fixture.ts'
import { clearRun } from '../../state/run.ts'
import { clearState, state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { memory } from '../memory.ts'
import { wirePlain } from '../payload/layer.ts'
import { processEnvelope } from './envelope.ts'

vi.mock('../../vault/index.ts', async (load) => ({ ...(await load<object>()), save() {} }))
/** Bert reads; Anna is known to him. */
let anna: Person
let bert: Person
let c: Contact
let key: string
beforeAll(() => coreInit())
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  clearState()
  clearRun()
  anna = person()
  bert = person()
  key = hex(anna.sign)
  Object.assign(state, { account: bert.account, mySign: bert.sign, myKey: hex(bert.sign) })
  c = state.contacts[key] = { sign: anna.sign, name: '', lastSeen: 0, unread: 0, messages: [] }
})
const first = (text: string) => envelopeOf(initiate(anna, { ...bert, account: state.account! }, wirePlain(enc(text))).request)
const frame = (text: string) => envelopeOf(write(anna, wirePlain(enc(text)), { now: Date.now() }).request)
const shown = () => c.messages.flatMap(({ who, text }) => (who === 'them' ? text : []))

test('the peer\'s own initiate settles its new identity key, so that sessions repair themselves again', async () => {
  c.dhHold = 1
  await processEnvelope(first('hello'), {})
  expect([shown(), c.dhHold]).toEqual([['hello'], undefined])
})

test('copies of what was opened show nothing twice and bring no session back', async () => {
  const [one, two] = [first('one'), frame('two')]
  for (const envelope of [one, one, two, two]) await processEnvelope(envelope, {})
  await processEnvelope(first('three'), {})
  const present = state.sessions[key]
  state.seenInitSet.clear() // Long ago.
  await processEnvelope(one, {})
  expect([shown(), state.sessions[key] === present]).toEqual([['one', 'two', 'three'], true])
})

test('a frame of no session waits only if it came out of a mailbox: anybody may fill a queue with such', async () => {
  first('never sent')
  const stray = frame('text')
  expect([await processEnvelope(stray, { via: 0 }), await processEnvelope(stray, { rk: key, rn: 1 })]).toEqual([true, false])
})

test('a peer whose record was put back gets a new session, and nothing of the old one counts in it', async () => {
  await processEnvelope(first('one'), {})
  c.sync = true
  state.recvDone[key] = [3]
  first('never sent') // Her frames do not open here any more.
  expect(await processEnvelope(frame('two'), { rk: key, rn: 3 })).toBe(true)
  expect([state.sessions[key], memory.recvFail.get(key)]).toEqual([undefined, undefined])
})
