/** What the head has for a person alone: how well they are known, the chat's timer, and the way to its encryption. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { callShowable, canCall, startCall } from '../../../calls/index.ts'
import { shownConversation } from '../../../chats/index.ts'
import { caption, el, isNarrow, justClosed, showListMenu, type MenuItem } from '../../../kit/index.view.ts'
import { TTL_SECS } from '../../../messaging/index.ts'
import type { Contact, PeerKey } from '../../../state/types.ts'
import { isNameless } from '../banner.view.ts'
import { layerState } from '../encryption/layer.ts'
import { openEnc } from '../encryption/late.view.ts'
import { openChat } from '../open-chat.ts'
import { setChatDisappear, timerLabel } from '../timer.ts'

export const toolsOf = (c: Contact, key: PeerKey): string[] => [
  ...(!c.bot && callShowable(key) ? ['chCall'] : []),
  'chTimer',
  ...(c.bot ? ['chBot'] : ['chEnc']),
  ...(c.verified ? ['chVerified'] : c.bot || c.unknown ? [] : ['chUnverified']),
  ...(c.blocked || c.unknown || isNameless(c) ? ['chBanner'] : []),
  ...(isFolded() ? ['chMore'] : []),
]

const timerNow = (): number => shownConversation()?.timer ?? 0

export function paintTools(c: Contact): void {
  const code = timerNow()
  el('chTimer')?.classList.toggle('on', code > 0)
  badge('chTimer', code ? timerLabel(code) : '')
  caption(el('chTimer'), t('chat.timerPick', { ttl: timerLabel(code) }))
  paintLayer(c)
  foldTools()
}

function badge(id: string, text: string): void {
  const mark = el(id)?.querySelector('.mb')
  if (mark) mark.textContent = text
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
const isFolded = (): boolean => isNarrow() && document.documentElement.classList.contains('fs-l')

export function foldTools(): void {
  const [, c] = openChat()
  if (!c || c.saved) return
  el('chMore')?.toggleAttribute('hidden', !isFolded())
  document.querySelector('.chtools')?.classList.toggle('fold', isFolded())
  const code = timerNow()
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
  const code = timerNow()
  const timers = TTL_SECS.map((_seconds, at): MenuItem => [timerLabel(at), () => setChatDisappear(at), { checked: at === code }])
  const layer = { off: '', peer: '', set: ' …', confirmed: ' ✓' }[layerState(c)]
  open([
    [t('chat.timerPick', { ttl: timerLabel(code) }), () => open(timers), { sub: true }],
    ...(c.bot ? [] : [[t('enc.title') + layer, openEnc, { icon: 'lock' }] satisfies MenuItem]),
  ])
}

export function wireTools(): void {
  el('chUnverified')?.addEventListener('click', (event) => {
    event.stopPropagation()
    openEnc()
  })
  el('chEnc')?.addEventListener('click', openEnc)
  el('chCall')?.addEventListener('click', () => {
    const [key] = openChat()
    if (key && callShowable(key)) canCall(key) ? void startCall(key) : toast(t('call.unsupported'))
  })
  el('chTimer')?.addEventListener('click', () => setChatDisappear((timerNow() + 1) % TTL_SECS.length))
  el('chMore')?.addEventListener('click', openTools)
}
