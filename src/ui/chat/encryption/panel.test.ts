// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { beforeAll, expect, test, vi } from 'vitest'
import { freshClient, friend } from '../../../contacts/people.fixture.ts'
import { coreInit } from '../../../core/index.ts'
import { state } from '../../../state/state.ts'
import { openEnc, wire } from './panel.view.ts'

vi.mock('../../../vault/index.ts', async (load) => ({ ...(await load<object>()), derivePsk: async () => new Uint8Array(32).fill(1) }))

beforeAll(() => coreInit())

test('a code vouches for the person whose chat it was opened in, and the secret is theirs, whatever chat a notice opens behind it', async () => {
  freshClient()
  const [anna, boris] = [friend(), friend()].map(({ key }) => {
    state.contacts[key] = { sign: Uint8Array.from(Buffer.from(key, 'hex')), name: '', lastSeen: 0, unread: 0, messages: [] }
    return key
  }) as [string, string]
  document.body.innerHTML = readFileSync('page/chat-sheets.html', 'utf8')
  const press = (id: string): void => document.getElementById(id)!.click()
  wire()
  state.selected = anna
  openEnc()
  state.selected = boris
  press('verifyBtn')
  // Browsers offer to keep what stands in a password field, and fill it in where somebody else's secret belongs.
  expect(document.querySelector('[type=password]')).toBeNull()
  ;(document.getElementById('pskA') as HTMLInputElement).value = 'our secret'
  press('pskOk')
  await vi.waitFor(() => expect(document.getElementById('pskClear')!.hidden).toBe(false))
  const known = (key: string) => [!!state.contacts[key]!.verified, !!state.contacts[key]!.psk]
  expect([known(anna), known(boris)]).toEqual([[true, true], [false, false]])
})
