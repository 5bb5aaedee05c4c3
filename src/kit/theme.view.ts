/** Four looks, one that follows the system, and the ground behind every chat. Both belong to this device. */
import { device } from '../base/device.ts'
import { signal } from '../base/signal.ts'
import { t } from '../base/text.ts'
import { el } from './element.view.ts'

export type Look = 'default' | 'dark' | 'light' | 'glass'
export type ThemePref = Look | 'auto'

const THEME_KEY = 'zelna_theme'
/** The person chose another look: summaries of the settings follow it. */
export const themeChosen = signal<Look>()
/** What the browser paints around the page: each look's own ground, so that the system's bar shows no seam. */
const THEME_META: Record<Look, string> = { default: '#0E2740', dark: '#0e1013', light: '#f2f4f7', glass: '#0f131d' }
const lightSystem = '(prefers-color-scheme: light)'

/** Installs older than the choice of a theme keep the dark look they had; only a fresh one starts with the brand's. */
export function migrateTheme(): void {
  if (device.get(THEME_KEY) !== null) return
  const older = (['zelna', 'zelna_lang', 'zelna_servers'] as const).some((key) => device.get(key) !== null)
  // The brand's look is stored at once too, or the next start would take this install for an older one.
  device.set(THEME_KEY, older ? 'dark' : 'default')
}

export function themePref(): ThemePref {
  const stored = device.get(THEME_KEY)
  return stored !== null && (Object.hasOwn(THEME_META, stored) || stored === 'auto') ? stored as ThemePref : 'default'
}

export function effectiveTheme(pref: ThemePref = themePref()): Look {
  if (pref !== 'auto') return pref
  return typeof matchMedia === 'function' && matchMedia(lightSystem).matches ? 'light' : 'dark'
}

export function applyTheme(): Look {
  const look = effectiveTheme()
  for (const one of ['light', 'glass', 'default'] as const) {
    document.documentElement.classList.toggle(`theme-${one}`, look === one)
  }
  setThemeColorMeta(THEME_META[look])
  document.querySelector('meta[name="color-scheme"]')?.setAttribute('content', look === 'light' ? 'light' : 'dark')
  return look
}

/** A fresh declaration each time: some engines ignore a changed one and keep the old tint of their bars. */
function setThemeColorMeta(color: string): void {
  for (const old of document.querySelectorAll('meta[name="theme-color"]')) old.remove()
  const tint = document.createElement('meta')
  tint.name = 'theme-color'
  tint.content = color
  document.head.append(tint)
}

let followsSystem = false
export function bindThemeAuto(): void {
  if (followsSystem) return
  followsSystem = true
  if (typeof matchMedia !== 'function') return
  matchMedia(lightSystem).addEventListener('change', () => {
    if (themePref() !== 'auto') return
    applyTheme()
    updateThemeHint()
  })
}

export function setThemePref(pref: ThemePref): void {
  device.set(THEME_KEY, pref)
  bindThemeAuto()
  const look = applyTheme()
  updateThemeHint()
  themeChosen.emit(look)
}

/** Under the choice of themes: what "as the system" comes to just now. */
export function updateThemeHint(): void {
  const hint = el('themeEff')
  if (!hint) return
  hint.textContent = themePref() === 'auto' ? t(effectiveTheme() === 'light' ? 'set.ui.effLight' : 'set.ui.effDark') : ''
}

const CHATBG_KEY = 'zelna_chatbg'
const CHATBG_VALUES = ['relay-mesh', 'micro-dots', 'spark-watermark', 'topo-contours', 'hairline', 'none'] as const
export type ChatBg = (typeof CHATBG_VALUES)[number]

function listed(value: unknown): ChatBg {
  return CHATBG_VALUES.find((known) => known === value) ?? 'relay-mesh'
}

export function chatBgPref(): ChatBg {
  return listed(device.get(CHATBG_KEY))
}

export function applyChatBg(value: unknown): ChatBg {
  const ground = listed(value)
  document.documentElement.dataset.chatbg = ground
  device.set(CHATBG_KEY, ground)
  return ground
}
