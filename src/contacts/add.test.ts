import { beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { useLanguage } from '../base/text.ts'
import { now } from '../base/time.ts'
import { account_address, coreInit } from '../core/index.ts'
import { state } from '../state/state.ts'
import type { Contact } from '../state/types.ts'
import { addContact, addressVerdict, detectAddCandidate } from './add.ts'
import { myCardText, refreshMyCard } from './card.ts'
import { freshClient, friend, onlyRead, type Friend } from './people.fixture.ts'

let notices: string[]
let anna: Friend
beforeAll(async () => {
  await coreInit()
  useLanguage('en')
})
beforeEach(() => {
  notices = freshClient()
  anna = friend()
})
const damaged = (address: string): string => address.slice(0, 40) + (address[40] === 'A' ? 'B' : 'A') + address.slice(41)

describe('what the add sheet says of a text', () => {
  it.each<[string, () => string, 'good' | 'warn' | 'bad' | undefined, RegExp]>([
    ['nothing yet', () => '  ', undefined, /^$/],
    ['a full address', () => anna.card(), 'good', /^✓ ready to add · full address · \w{6}…\w{4}$/],
    ['the same in a message', () => `write me: ${anna.card()}, bye`, 'good', /^✓/],
    ['a web link', () => `https://a.example/add#${anna.card()}`, 'good', /^✓/],
    ['a bare address of a stranger', () => account_address(anna.account), 'warn', /^⚠ this address is incomplete/],
    ['the own address', () => myCardText(), 'bad', /^✗ that’s your own address$/],
    ['a damaged address', () => damaged(anna.card()), 'bad', /^✗ The address is damaged/],
    ['a word', () => 'anna', 'warn', /^Paste the whole address/],
    ['a name that nothing resolves', () => '@anna', 'bad', /^✗ Zelna names don't work yet/],
  ])('%s', (_case, text, tone, words) => {
    refreshMyCard()
    const verdict = addressVerdict(text())
    expect(verdict?.tone).toBe(tone)
    expect(verdict?.text ?? '').toMatch(words)
    // The button and the line agree.
    const found = detectAddCandidate(text())
    expect(!!found && 'kind' in found).toBe(tone === 'good')
  })
})

describe('adding somebody', () => {
  it('opens their chat and greets them without a text, once', () => {
    expect(addContact(anna.card(), 'Anna')).toBeNull()
    expect(state.contacts[anna.key]).toMatchObject({ name: 'Anna', card: anna.card(), q: { pow: true }, avOk: true, messages: [] })
    expect(state.selected).toBe(anna.key)
    const [greeting, ...more] = state.outbox
    expect([greeting?.key, greeting?.ctrl, greeting?.hs, more]).toEqual([anna.key, 'reinit', 1, []])
    expect(greeting!.at! - now()).toBeGreaterThan(900)
    addContact(anna.card(), '')
    expect([state.outbox.length, state.contacts[anna.key]!.name, notices]).toEqual([1, 'Anna', ['Contact saved']])
  })

  it.each<[string, Partial<Contact>, string[]]>([
    ['somebody ignored is heard again', { blocked: true }, ['You no longer ignore this contact']],
    ['a stranger who wrote becomes a contact', { unknown: true, messages: [{ who: 'them', ts: 1, id: 'a' }] }, ['Contact saved']],
    ['one known only by a handshake is simply added', { unknown: true }, []],
  ])('%s', (_case, before, said) => {
    addContact(anna.card(), '')
    Object.assign(state.contacts[anna.key]!, before)
    expect(addContact(account_address(anna.account), '')).toBeNull()
    const c = state.contacts[anna.key]!
    expect([c.blocked, c.unknown, notices]).toEqual([undefined, undefined, said])
    // A bare address takes nothing away.
    expect([c.card, !!c.q]).toEqual([anna.card(), true])
  })

  it('a new queue drops the greeting that was made for the old one', () => {
    addContact(anna.card(), '')
    const unsent = { req: 'ab', own: 'c:reinit' }
    state.pendingFirst[anna.key] = unsent
    addContact(anna.card(), '')
    expect(state.pendingFirst[anna.key]).toBe(unsent)
    addContact(anna.card(7n), '')
    expect([state.pendingFirst[anna.key], state.contacts[anna.key]!.card]).toEqual([undefined, anna.card(7n)])
  })

  it('changes nothing when it is refused', () => {
    refreshMyCard()
    const before = JSON.stringify(state)
    expect([addContact(myCardText(), ''), addContact(account_address(anna.account), ''), addContact('?!', '')]).toEqual([
      'that’s your own address', expect.stringMatching(/^Nobody can write first/), 'invalid address',
    ])
    onlyRead()
    expect(addContact(anna.card(), '')).toMatch(/read/i)
    expect(JSON.stringify(state)).toBe(before)
  })
})
