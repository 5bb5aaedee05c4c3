// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { clearState, state } from '../../state/state.ts'
import type { Message } from '../../state/types.ts'
import { renderVideoNoteCard } from './card.view.ts'

vi.mock('../../store/files/display.ts', () => ({ blobUrlFor: async () => 'blob:film' }))

let film: Message
beforeEach(() => {
  clearState()
  film = { who: 'them', ts: 1, id: 'x', file: { id: 'here', fid: '0a0b0c0d', vnote: true, dur: 9 }, playMs: 30_000 }
  state.contacts['a'] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [film] }
})
const shown = (width: number): [HTMLElement, HTMLVideoElement] => {
  const card = renderVideoNoteCard(film)
  document.body.replaceChildren(card)
  const player = card.querySelector('video')!
  Object.defineProperty(player, 'videoWidth', { value: width })
  return [card, player]
}

test.each([['refuses it', 0, 'error'], ['plays its sound alone', 0, 'loadedmetadata']])('a round film says so where the device %s, and waits for another look', (_how, width, event) => {
  const [card, player] = shown(width)
  player.dispatchEvent(new Event(event))
  expect([card.querySelector('button'), !!card.textContent, film.expiry]).toEqual([null, true, undefined])
})

test('a round film has its time from its first play', () => {
  const [card, player] = shown(640)
  player.dispatchEvent(new Event('loadedmetadata'))
  expect([!!card.querySelector('.vonce'), film.expiry]).toEqual([true, undefined])
  player.dispatchEvent(new Event('playing'))
  expect([!!card.querySelector('.vonce'), !!film.expiry]).toEqual([false, true])
})
