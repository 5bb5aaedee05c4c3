/** The head of the pane: who this is, how well they are known, and the tools of the chat. */
import { t } from '../../base/text.ts'
import { openContact } from '../../contacts/index.view.ts'
import { caption, el, iconNode, isNarrow, justClosed, showListMenu, type MenuItem } from '../../kit/index.view.ts'
import { presenceInfo, TTL_SECS } from '../../messaging/index.ts'
import type { Contact } from '../../state/types.ts'
import { colorOf, initials, nameOf } from '../../store/index.ts'
import { cutOffReason } from '../own/connection.view.ts'
import { layerState } from './encryption/layer.ts'
import { openEnc } from './encryption/panel.view.ts'
import { openChat } from './open-chat.ts'
import { setChatDisappear, timerLabel } from './timer.ts'

const show = (id: string, on: boolean): void => void el(id)?.toggleAttribute('hidden', !on)

export function paintHeader(c: Contact): void {
  const person = !c.saved && !c.bot
  el('chAvp')!.style.setProperty('--face', colorOf(c))
  el('chAvatar')!.replaceChildren(c.saved ? iconNode('bookmark') : initials(titleOf(c)))
  const name = el('chName')!
  name.textContent = titleOf(c)
  name.setAttribute('aria-label', c.saved ? titleOf(c) : t('chat.about', { name: titleOf(c) }))
  show('chBot', !!c.bot && !c.saved)
  show('chVerified', !!c.verified && !c.saved)
  show('chUnverified', person && !c.unknown && !c.verified)
  show('chTimer', !c.saved)
  show('chEnc', person)
  refreshChatPresence()
  paintTimer(c)
  paintLayer(c)
  foldTools()
}

const titleOf = (c: Contact): string => (c.saved ? t('menu.saved') : nameOf(c))

/** Also on a timer of its own: "seen 3 min ago" grows old without any news. */
export function refreshChatPresence(): void {
  const [key, c] = openChat()
  const sub = el('chSub')
  const dot = el('chPresence')
  if (!c || !sub || !dot) return
  const { cls, label } = presenceInfo(c, key)
  // On a phone nothing else on the screen says that the line is dead.
  const alone = c.saved ? '' : cutOffReason()
  if (sub.textContent !== (alone || label)) sub.textContent = alone || label
  sub.classList.toggle('off', !!alone)
  // Nobody's presence is told before they are accepted.
  dot.hidden = !['online', 'away', 'dnd'].includes(cls) || !!c.blocked || !!c.unknown
  dot.className = `presence ${cls}`
}

function badge(id: string, text: string): void {
  const mark = el(id)?.querySelector('.mb')
  if (mark) mark.textContent = text
}

function paintTimer(c: Contact): void {
  const code = c.disappearTtl ?? 0
  el('chTimer')?.classList.toggle('on', code > 0)
  badge('chTimer', code ? timerLabel(code) : '')
  caption(el('chTimer'), t('chat.timerPick', { ttl: timerLabel(code) }))
}

const LAYER_TIP = { off: 'enc.tipDefault', peer: 'enc.tipDefault', set: 'enc.tipSet', confirmed: 'enc.tipConfirmed' }

function paintLayer(c: Contact): void {
  const layer = layerState(c)
  for (const id of ['chEnc', 'chMore']) {
    el(id)?.classList.toggle('on', layer === 'confirmed' && !c.bot)
    el(id)?.classList.toggle('pending', layer === 'set' && !c.bot)
  }
  caption(el('chEnc'), t(LAYER_TIP[layer]))
}

/** On a phone with large text the tools would leave no room for the name: they go behind one button, which keeps their marks. */
export function foldTools(): void {
  const [, c] = openChat()
  if (!c) return
  const fold = isNarrow() && document.documentElement.classList.contains('fs-l') && !c.saved
  show('chMore', fold)
  document.querySelector('.chtools')?.classList.toggle('fold', fold)
  const code = c.disappearTtl ?? 0
  badge('chMore', code ? timerLabel(code) : '')
  const layer = layerState(c)
  caption(el('chMore'), [
    t('chat.moreTools'),
    ...(code ? [t('chat.timerPick', { ttl: timerLabel(code) })] : []),
    ...(!c.bot && (layer === 'set' || layer === 'confirmed') ? [t(LAYER_TIP[layer])] : []),
  ].join(' · '))
}

function openTools(event: MouseEvent): void {
  event.stopPropagation()
  const owner = el('chMore')!
  const [, c] = openChat()
  if (!c || justClosed(owner, event)) return
  const { left, bottom } = owner.getBoundingClientRect()
  const place = { owner, focus: event.detail === 0 }
  const open = (items: MenuItem[]): void => showListMenu(left, bottom + 6, items, place)
  const code = c.disappearTtl ?? 0
  const timers = TTL_SECS.map((_seconds, at): MenuItem => [timerLabel(at), () => setChatDisappear(at), { checked: at === code }])
  const layer = { off: '', peer: '', set: ' …', confirmed: ' ✓' }[layerState(c)]
  open([
    [t('chat.timerPick', { ttl: timerLabel(code) }), () => open(timers), { sub: true }],
    ...(c.bot ? [] : [[t('enc.title') + layer, openEnc, { icon: 'lock' }] satisfies MenuItem]),
  ])
}

export function wireHeader(): void {
  el('chContact')?.addEventListener('click', () => {
    if (!openChat()[1]?.saved) openContact()
  })
  el('chUnverified')?.addEventListener('click', (event) => {
    event.stopPropagation()
    openEnc()
  })
  el('chEnc')?.addEventListener('click', openEnc)
  el('chTimer')?.addEventListener('click', () => setChatDisappear(((openChat()[1]?.disappearTtl ?? 0) + 1) % TTL_SECS.length))
  el('chMore')?.addEventListener('click', openTools)
}
