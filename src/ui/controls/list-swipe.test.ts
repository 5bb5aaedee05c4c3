// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { plugBack } from '../../kit/index.view.ts'
import { place, type NavTab } from '../nav/place.ts'
import { wireListSwipe } from './list-swipe.view.ts'
import { showTab } from './tabs.view.ts'

vi.mock('./tabs.view.ts', () => ({ showTab: (tab: NavTab) => void (place.navTab = tab) }))

test('a swipe over an empty list leads from the groups to the channels and back, and from other lists to the chats', () => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  plugBack({ over: [], guarded: [], under: [{ isOpen: () => place.navTab !== 'chats', close: () => showTab('chats') }] })
  document.body.innerHTML = '<div id="contacts"><p class="empty">No groups yet</p></div>'
  wireListSwipe()
  const swipe = (from: NavTab, dx: number): NavTab => {
    place.navTab = from
    for (const [type, clientX] of [['touchstart', 200], ['touchend', 200 + dx]] as const) {
      const point = [{ clientX, clientY: 0 }]
      document.querySelector('.empty')!.dispatchEvent(Object.assign(new Event(type, { bubbles: true }), { touches: point, changedTouches: point }))
    }
    return place.navTab
  }
  expect([swipe('groups', -100), swipe('channels', 100), swipe('contacts', -100)]).toEqual(['channels', 'groups', 'chats'])
})
