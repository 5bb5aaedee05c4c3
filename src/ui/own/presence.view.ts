/** The own status on the screen: the dot on the rail's profile, the small menu beside it, and the sheet that a phone opens. */
import { t } from '../../base/text.ts'
import { caption, closeModal, el, onLayoutChange, openModal } from '../../kit/index.view.ts'
import { SELF_STATUS_KEY } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { SelfStatus } from '../../state/types.ts'
import { walk } from '../frame/keys.view.ts'
import { presenceLabel, setSelfStatus, statusStored } from './self-status.ts'

const MARGIN = 8
/** The control that opened the menu; closing gives it the focus back. */
let opener: HTMLElement | null = null

const choices = (host: string): HTMLElement[] => [...el(host)?.querySelectorAll<HTMLElement>('[data-status]') ?? []]

export function updatePresenceBtn(): void {
  const dot = el('railDot')
  if (dot) dot.className = `presence ${state.selfStatus}`
  caption(el('railStatus'), t('presence.status_is', { s: presenceLabel()[state.selfStatus] }))
  for (const choice of [...choices('presenceMenu'), ...choices('mStatus')]) {
    choice.setAttribute('aria-checked', String(choice.dataset.status === state.selfStatus))
  }
}

function togglePresenceMenu(from: HTMLElement, byKey: boolean): void {
  const menu = el('presenceMenu')
  if (!menu || closePresenceMenu()) return
  opener = from
  from.setAttribute('aria-expanded', 'true')
  menu.hidden = false
  const current = menu.querySelector<HTMLElement>('[aria-checked="true"]') ?? choices('presenceMenu')[0]!
  place(menu, from, current)
  if (byKey) current.focus()
}

/** Beside the rail, the current status level with the dot that was pressed. */
function place(menu: HTMLElement, from: HTMLElement, current: HTMLElement): void {
  const dot = from.getBoundingClientRect()
  const rail = (from.closest('#leftRail') ?? from).getBoundingClientRect()
  const wanted = dot.top + dot.height / 2 - (current.offsetTop + current.offsetHeight / 2)
  menu.style.top = `${Math.max(MARGIN, Math.min(wanted, innerHeight - menu.offsetHeight - MARGIN))}px`
  menu.style.insetInlineStart = `${(document.dir === 'rtl' ? innerWidth - rail.left : rail.right) + MARGIN}px`
}

/** True when it was open. */
export function closePresenceMenu(refocus = false): boolean {
  const menu = el('presenceMenu')
  if (!menu || menu.hidden) return false
  menu.hidden = true
  const from = opener
  opener = null
  from?.setAttribute('aria-expanded', 'false')
  if (refocus && from?.offsetParent) from.focus()
  return true
}

export function openStatusSheet(): void {
  updatePresenceBtn()
  openModal('mStatus')
}

export function wirePresence(): void {
  const button = el('railStatus')
  button?.addEventListener('click', (event) => togglePresenceMenu(button, event.detail === 0))
  const menu = el('presenceMenu')
  menu?.addEventListener('keydown', (event) => void walk(event, choices('presenceMenu')))
  for (const choice of choices('presenceMenu')) {
    choice.addEventListener('click', () => {
      closePresenceMenu(true)
      setSelfStatus(choice.dataset.status as SelfStatus)
    })
  }
  for (const choice of choices('mStatus')) {
    choice.addEventListener('click', () => {
      closeModal('mStatus')
      setSelfStatus(choice.dataset.status as SelfStatus)
    })
  }
  document.addEventListener('click', ({ target }) => {
    if (!menu?.contains(target as Node) && !opener?.contains(target as Node)) closePresenceMenu()
  })
  addEventListener('storage', ({ key }) => {
    if (key === SELF_STATUS_KEY) statusStored()
  })
  onLayoutChange(() => closePresenceMenu())
}
