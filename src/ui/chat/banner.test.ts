// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { t } from '../../base/text.ts'
import { acceptStranger } from '../../contacts/index.ts'
import type { Contact } from '../../state/types.ts'
import { renderChatBanner } from './banner.view.ts'

test.each([undefined, 'annabel'])('a stranger\'s banner says whether an answer shows them the own photo (asked by a username: %s)', (viaNick) => {
  document.body.innerHTML = '<div id="chBanner"></div>'
  const c: Contact = { name: '', lastSeen: 0, unread: 1, messages: [], unknown: true, ...(viaNick && { viaNick }) }
  renderChatBanner(c, 'a'.repeat(64))
  const said = document.querySelector('#chBanner small:last-of-type')?.textContent
  acceptStranger(c)
  expect(said).toBe(t(c.avMute ? 'banner.unknownAvNote' : 'banner.nickAvNote'))
})
