/** Over everything, until somebody has decided: the proxy that is to hide this device is not in force. */
import { t } from '../../base/text.ts'
import { el, make } from '../../kit/index.view.ts'
import { allowAgain, giveProxy, guardView, trouble } from './guard.ts'

export function watchGuard(): void {
  guardView.paint = () => {
    el('proxyWarn')?.remove()
    if (trouble === undefined) return
    const warn = make('section', 'netwarn')
    warn.id = 'proxyWarn'
    warn.setAttribute('role', 'alertdialog')
    warn.setAttribute('aria-labelledby', 'proxyWarnTitle')
    const title = make('h2', '', t('tui.guard_title'))
    title.id = 'proxyWarnTitle'
    const button = (look: string, text: string, press: (event: Event) => unknown): HTMLButtonElement => {
      const made = make('button', look, t(text))
      made.type = 'button'
      made.addEventListener('click', press)
      return made
    }
    const choices = make('div', 'actions')
    choices.append(
      button('btn quiet danger', 'tui.guard_without', allowAgain),
      button('btn', 'tui.guard_settings', () => el('btnSettings')?.click()),
      button('btn primary', 'tui.guard_again', ({ currentTarget }) => {
        (currentTarget as HTMLButtonElement).disabled = true
        void giveProxy()
      }),
    )
    warn.append(title, make('p', '', t('tui.guard_body', { e: trouble === 'unreadable' ? t('tui.guard_unreadable') : trouble })), choices)
    document.body.append(warn)
  }
}
