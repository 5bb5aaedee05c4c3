/** The window has no frame of the system's: the page draws its buttons, and says by what it can be moved. */
import { html, render, type TemplateResult } from 'lit-html'
import { adoptStyle, applyI18n, make } from '../kit/index.view.ts'
import { command, tell } from './commands.ts'
import css from './frame.css?inline'

const drawn = (path: string): TemplateResult => html`<svg viewBox="0 0 12 12" aria-hidden="true"><path d=${path}></path></svg>`

const buttons = (maxed: boolean, press: (name: string) => void): TemplateResult => {
  const button = (id: string, text: string, name: string, path: string): TemplateResult => html`
    <button type="button" id=${id} data-i18n-title=${text} data-i18n-aria=${text} @click=${() => press(name)}>${drawn(path)}</button>`
  return html`
    ${button('wbtnMin', 'win.minimize', 'window_minimize', 'M2.5 6h7')}
    ${button('wbtnMax', maxed ? 'win.restore' : 'win.maximize', 'window_toggle_maximize', maxed
      ? 'M4.5 4V2.5h5v5H8M2.5 4.5h5v5h-5z'
      : 'M2.75 2.75h6.5v6.5h-6.5z')}
    ${button('wbtnClose', 'win.close', 'window_close', 'M3 3l6 6M9 3L3 9')}`
}

/** Before the start, so that a window whose start fails can still be moved and closed. */
export function initWindowChrome(): void {
  const root = document.documentElement
  root.classList.add('win-frameless')
  adoptStyle(css)

  const group = make('div')
  group.id = 'wbtns'
  document.body.append(group)
  const paint = (maxed: boolean): void => {
    root.classList.toggle('maxed', maxed)
    render(buttons(maxed, (name) => void command(name).then(look, () => {})), group)
    applyI18n(group)
  }
  const look = (): void => void command('window_maximized').then((is) => paint(is === true), () => {})
  paint(false)
  look()
  addEventListener('resize', look)
  addEventListener('blur', () => root.classList.add('wunfocus'))
  addEventListener('focus', () => {
    root.classList.remove('wunfocus')
    tell('tray_blink', { on: false })
  })
}
