/** How the client looks and which language it speaks. Every choice shows at once. */
import { html, render } from 'lit-html'
import { device } from '../../base/device.ts'
import { intlLang, LANG, LANGS } from '../../base/text.ts'
import {
  applyChatBg, chatBgPref, effectiveTheme, el, setLang, setThemePref, themeChosen, themePref, updateThemeHint,
  type ThemePref,
} from '../../kit/index.view.ts'
import { setRailSubs } from './summaries.view.ts'
import { check, control } from './switches.view.ts'

const LOWPOWER = 'zelna_lowpower'

const radios = (name: string): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>(`input[name="${name}"]`)]

export function syncLooks(): void {
  paintLanguages()
  const look = effectiveTheme()
  for (const radio of radios('theme')) radio.checked = radio.value === look
  check('themeAuto', themePref() === 'auto')
  updateThemeHint()
  paintChatBg()
  check('lowpowerToggle', document.body.classList.contains('lowpower'))
}

const tiles = (): HTMLElement[] => [...el('chatbgPick')?.querySelectorAll<HTMLElement>('[data-bg]') ?? []]

/** One stop of the Tab key for all of them, as with any radios. */
function paintChatBg(): void {
  const chosen = chatBgPref()
  for (const tile of tiles()) {
    tile.setAttribute('aria-checked', String(tile.dataset.bg === chosen))
    tile.tabIndex = tile.dataset.bg === chosen ? 0 : -1
  }
}

function paintLanguages(): void {
  const host = el('langPick')
  const now = el('langNow')
  if (now) now.textContent = LANGS.find(([code]) => code === LANG)?.[1] ?? ''
  if (!host) return
  render(LANGS.map(([code, name]) => html`
    <label class="row">
      <input class="radio" type="radio" name="lang" value=${code} .checked=${code === LANG}>
      <span class="words" lang=${intlLang(code)}>${name}</span>
    </label>`), host)
}

export function wireLooks(): void {
  el('langPick')?.addEventListener('change', async ({ target }) => {
    await setLang((target as HTMLInputElement).value)
    // Back to the one that is spoken, if the other did not come.
    for (const radio of radios('lang')) radio.checked = radio.value === LANG
  })
  // Also when the rail's own button changed it.
  themeChosen.on(() => {
    syncLooks()
    setRailSubs()
  })
  for (const radio of radios('theme')) radio.addEventListener('change', () => setThemePref(radio.value as ThemePref))
  control('themeAuto')?.addEventListener('change', ({ target }) => {
    const chosen = radios('theme').find((radio) => radio.checked)?.value ?? 'dark'
    setThemePref((target as HTMLInputElement).checked ? 'auto' : chosen as ThemePref)
  })
  el('chatbgPick')?.addEventListener('click', ({ target }) => chooseChatBg((target as Element).closest('[data-bg]')))
  el('chatbgPick')?.addEventListener('keydown', (event) => {
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key]
    const all = tiles()
    const at = all.indexOf(event.target as HTMLElement)
    if (!step || at < 0) return
    event.preventDefault()
    const next = all.at((at + step) % all.length)!
    chooseChatBg(next)
    next.focus()
  })
  control('lowpowerToggle')?.addEventListener('change', ({ target }) => {
    const on = (target as HTMLInputElement).checked
    document.body.classList.toggle('lowpower', on)
    device.turn(LOWPOWER, on)
  })
}

function chooseChatBg(tile: HTMLElement | null): void {
  if (!tile) return
  applyChatBg(tile.dataset.bg)
  paintChatBg()
}
