/** The pane of the open conversation, repainted from the state as often as anybody likes. */
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { plugChatScreen, closeChat } from '../../contacts/index.ts'
import { el } from '../../kit/index.view.ts'
import { maybeSendRead, presenceInfo } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { colorOf, initials, nameOf } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { composer, focusComposer, setComposer, wireComposer } from './composer/composer.view.ts'
import { clearLog, paintLog } from './log/log.view.ts'
import { resetView, view } from './view.ts'

export function renderChat(): void {
  const key = state.selected
  const c = key === null ? undefined : state.contacts[key]
  el('chatEmpty')?.toggleAttribute('hidden', !!c)
  el('chatView')?.toggleAttribute('hidden', !c)
  if (!key || !c) return clearLog()
  paintHeader(c)
  paintLog(c, key)
}

function paintHeader(c: Contact): void {
  const name = c.saved ? t('menu.saved') : nameOf(c)
  el('chAvp')?.style.setProperty('--face', colorOf(c))
  const face = el('chAvatar')
  if (face) face.textContent = initials(name)
  const title = el('chName')
  if (title) title.textContent = name
  const sub = el('chSub')
  if (sub) sub.textContent = presenceInfo(c, state.selected ?? undefined).label
}

/**
 * The person looks at the open chat again: nothing in it is unread, and its receipt may go. `focused`: only the window's
 * focus came back, so nothing was missed on the screen.
 */
export function chatSeen(focused = false): void {
  const key = state.selected
  const c = key === null ? undefined : state.contacts[key]
  if (!key || !c) return
  if (!focused && c.unread) {
    c.unread = 0
    save('seen')
    markDirty('contacts')
  }
  if (!c.saved) void maybeSendRead(key)
}

/** Wires every control of the conversation, once. */
export function wireChat(): void {
  wireComposer()
  el('chBack')?.addEventListener('click', closeChat)
  const log = el('log')
  log?.addEventListener('scroll', () => {
    view.stickBottom = log.scrollHeight - log.scrollTop - log.clientHeight < 80
  }, { passive: true })
  plugChatScreen({
    typed: composer.text,
    leave() {},
    show(draft) {
      resetView()
      setComposer(draft)
      el('app')?.classList.add('chatopen')
      renderChat()
      focusComposer()
    },
    clear() {
      setComposer('')
      el('app')?.classList.remove('chatopen')
      renderChat()
    },
  })
}
