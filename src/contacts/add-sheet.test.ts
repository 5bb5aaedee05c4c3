// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { useLanguage } from '../base/text.ts'
import { coreInit } from '../core/index.ts'
import { state } from '../state/state.ts'
import { openAddContact, wireAdd } from './add.view.ts'
import { openDeleteChoice } from './delete.view.ts'
import { freshClient } from './people.fixture.ts'
import { nameScreens, plugNameScreens } from './ports.ts'

const before = nameScreens
beforeAll(async () => {
  await coreInit()
  useLanguage('en')
  freshClient()
  vi.useFakeTimers()
  document.body.innerHTML = readFileSync('page/contacts.html', 'utf8')
})
afterAll(() => {
  plugNameScreens(before)
  vi.useRealTimers()
})

it('whoever was told a username finds its owner, also when they type it without its sign', () => {
  plugNameScreens({
    ...before,
    written: (word) => ({ text: `Usernames start with @: @${word}`, value: `@${word}` }),
    way: (text) => (text.startsWith('@') ? { label: `Look up ${text}`, go() {} } : undefined),
  })
  wireAdd()
  openAddContact()
  const field = document.getElementById('addAddr') as HTMLTextAreaElement
  const add = document.getElementById('addOk')!
  field.value = 'annabel'
  field.dispatchEvent(new Event('input'))
  vi.advanceTimersByTime(150)
  expect([document.getElementById('addrLive')!.textContent, add.hidden]).toEqual(['Usernames start with @: @annabel', true])
  document.querySelector<HTMLElement>('#addrLive button')!.click()
  expect([field.value, add.hidden, add.textContent]).toEqual(['@annabel', false, 'Look up @annabel'])
})

it.each([[true, false], [undefined, true]])('whoever deletes somebody ignored (%s) reads before that they can write again', (blocked, isHidden) => {
  state.contacts['a'.repeat(64)] = { name: 'Boris', lastSeen: 0, unread: 0, messages: [], ...(blocked && { blocked }) }
  openDeleteChoice('a'.repeat(64))
  expect(document.getElementById('delIgnored')!.hidden).toBe(isHidden)
  // A screen reader reads also a hidden part, where the description names the part itself.
  const described = document.getElementById('mDelChoice')!.getAttribute('aria-describedby')!.split(' ')
  expect(described.some((id) => document.getElementById(id)!.hidden)).toBe(false)
})
