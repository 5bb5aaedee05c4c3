/** Notices of the desktop shell, and the tray, which blinks until somebody looks. */
import { t } from '../base/text.ts'
import type { ShellNotices } from '../platform/index.ts'
import { command, onLinux, tell } from './commands.ts'

const facility = (method: 'allowed' | 'ask' | 'show', values?: object): Promise<boolean> =>
  command(`ZelnaNotices.${method}`, values).then((answer) => (answer as { on?: unknown } | undefined)?.on === true, () => false)

/** Never fails. `request`: ask the person where they have not decided. */
export const nativeNotifyGranted = async (request: boolean): Promise<boolean> => (await facility('allowed')) || (request && facility('ask'))

export const deskNotices: ShellNotices = {
  // The system shows them for the shell, which asks by itself.
  allowed: () => true,
  ask: () => nativeNotifyGranted(true),
  arrived: () => void (document.hasFocus() || tell('tray_blink', { on: true })),
  show(title, body) {
    const shown = onLinux() ? command('zelna_lin_notify', { texts: { body: t('notify.body') } }) : command('show_notify')
    shown.catch(() => this.showMoney(title, body))
  },
  showMoney: (title, body) => void nativeNotifyGranted(false).then((isGranted) => isGranted && facility('show', { title, body })),
}
