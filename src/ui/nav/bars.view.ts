/** The two bars that lead through the client: under the list on a phone, at the edge of a wide window. */
import { html, nothing, render, type TemplateResult } from 'lit-html'
import { t } from '../../base/text.ts'
import { caption, effectiveTheme, el, icon, isNarrow, justClosed, showListMenu, type IconName } from '../../kit/index.view.ts'
import { SAVED_KEY, state } from '../../state/state.ts'
import { myColor } from '../../store/index.ts'
import { namesRows, type NamesRow } from '../../names/index.view.ts'
import { hasVault } from '../../vault/index.ts'
import { walletRows } from '../../wallet/index.view.ts'
import { updatePresenceBtn } from '../own/presence.view.ts'
import { setRailSubs } from '../settings/summaries.view.ts'
import { missedCalls } from './call-log.ts'
import { place, type NavTab } from './place.ts'
import { badgeText, unreadBots, unreadIn } from './unread.ts'

export function renderNav(): void {
  if (isNarrow()) paintBar()
  else railSync()
  if (place.settings) setRailSubs()
}

const TABS: readonly (readonly [tab: NavTab, icon: IconName, label: string, id?: string])[] = [
  ['contacts', 'person', 'nav.contacts'],
  ['channels', 'channel', 'nav.channels'],
  ['chats', 'chat', 'nav.chats'],
  ['groups', 'people', 'nav.groups'],
  ['more', 'more-circle', 'nav.more', 'navPlus'],
]

function paintBar(): void {
  const bar = el('bottomNav')
  if (!bar) return
  const counts: Partial<Record<NavTab, number>> = { chats: unreadIn('chats'), channels: unreadIn('channels'), groups: unreadIn('groups') }
  const care = careOf(behindMore())
  render(TABS.map(([tab, sign, label, id]) => {
    // On a phone the apps are a page behind the last one.
    const here = (place.navTab === 'apps' ? 'more' : place.navTab) === tab
    return html`
      <button class="navbtn ${here ? 'on' : ''}" type="button" id=${id ?? nothing} data-nav=${tab} aria-current=${here ? 'page' : nothing}>
        <span class="drawing">${icon(sign)}<span class="badge">${badgeText(counts[tab] ?? 0)}</span>${tab === 'more' ? dot(care) : nothing}</span>
        <span class="caption">${t(label)}</span>
      </button>`
  }), bar)
}

const behindMore = (): readonly NamesRow[] => [...namesRows(), ...walletRows()]

/** A name that runs out, or the like, is told where the way to it begins. */
const careOf = (rows: readonly NamesRow[]): string | undefined => rows.find(({ care }) => care)?.care
const dot = (care: string | undefined): TemplateResult | typeof nothing =>
  (care ? html`<i class="care" role="img" aria-label=${care}></i>` : nothing)

const RAIL_LABELS: Record<string, string> = {
  chats: 'rail.all', saved: 'menu.saved', groups: 'nav.groups', channels: 'nav.channels', contacts: 'nav.contacts', calls: 'set.tab.calls',
  apps: 'rail.apps',
}

/** Which of the rail's lists is lit. */
function railKey(): string {
  if (place.navTab !== 'chats' && place.navTab !== 'more') return place.navTab
  return place.railSaved && state.selected === SAVED_KEY ? 'saved' : 'chats'
}

export function railSync(): void {
  const rail = el('leftRail')
  if (!rail) return
  const counts: Record<string, number> = {
    chats: unreadIn(), groups: unreadIn('groups'), channels: unreadIn('channels'), apps: unreadBots(), calls: missedCalls(),
  }
  const lit = railKey()
  for (const button of rail.querySelectorAll<HTMLElement>('[data-rail]')) {
    const key = button.dataset.rail!
    const badge = badgeText(counts[key] ?? 0)
    const label = t(RAIL_LABELS[key] ?? key)
    markCurrent(button, key === lit && !place.settings)
    button.setAttribute('aria-label', badge ? `${label} (${badge})` : label)
    const host = button.querySelector('.badge')
    if (host) host.textContent = badge
  }
  markCurrent(el('btnSettings'), place.settings)
  paintThemeButton()
  paintMoreButton()
  el('railLock')?.toggleAttribute('hidden', !hasVault())
  el('btnProfile')?.style.setProperty('--face', myColor())
  updatePresenceBtn()
}

function markCurrent(button: HTMLElement | null, on: boolean): void {
  if (on) button?.setAttribute('aria-current', 'page')
  else button?.removeAttribute('aria-current')
}

/** What a phone has in its list of everything. */
function paintMoreButton(): void {
  const button = el('railMoreBtn')
  const rows = behindMore()
  const [only] = rows
  button?.toggleAttribute('hidden', !only)
  if (!button || !only) return
  const isMenu = rows.length > 1
  const care = careOf(rows)
  caption(button, [isMenu ? t('nav.more') : only.label, care].filter(Boolean).join(' · '))
  render(html`${icon(isMenu ? 'more-circle' : only.icon)}${dot(care)}`, button)
  button.onclick = (event) => {
    if (!isMenu) return only.open()
    if (justClosed(button, event)) return
    const { right, top } = button.getBoundingClientRect()
    showListMenu(right, top, rows.map(({ label, icon: sign, open }) => [label, open, { icon: sign }]), { owner: button, focus: !event.detail })
  }
}

function paintThemeButton(): void {
  const button = el('railTheme')
  if (!button) return
  const light = effectiveTheme() === 'light'
  caption(button, t(light ? 'rail.toDark' : 'rail.toLight'))
  render(icon(light ? 'moon' : 'sun'), button)
}
