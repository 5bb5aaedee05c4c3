/** Wires everything around the conversation, once. */
import { openProfile } from '../../contacts/index.view.ts'
import { el, isNarrow } from '../../kit/index.view.ts'
import { openAbout } from '../about/about.view.ts'
import { wireViewport } from '../frame/viewport.view.ts'
import { wirePresence } from '../own/presence.view.ts'
import { closeSetPage, plugLeave } from '../settings/cover.view.ts'
import { wireListArea } from './list-area.view.ts'
import { showTab, wireTabs } from './tabs.view.ts'

export function wireFrame(): void {
  wireViewport()
  wireListArea()
  wireTabs()
  wirePresence()
  plugLeave(() => (isNarrow() ? showTab('chats') : closeSetPage()))
  el('brandBtn')?.addEventListener('click', () => (isNarrow() ? openProfile() : openAbout()))
}
