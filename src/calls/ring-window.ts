/** A desktop shell has a small window that lies over everything while somebody calls. A browser has none. */
import { t } from '../base/text.ts'

export interface RingShell {
  /** The window's texts are the page's there; elsewhere the shell has its own. */
  linux: boolean
  hasFocus(): boolean
  command(name: string, values?: object): Promise<unknown>
}

let shell: RingShell | undefined
export function plugRingShell(real: RingShell | undefined): void {
  shell = real
}

/** Whoever looks at the client sees it ring there. False: there is no such window. */
export function desktopRing(): boolean {
  if (!shell || shell.hasFocus()) return !!shell
  const { linux, command } = shell
  const texts = { title: t('call.incoming'), accept: t('call.accept'), decline: t('call.decline') }
  const shown = linux ? command('zelna_lin_ring', { texts }) : command('show_call_ring')
  // A shell from before this window says at least that there is something.
  shown.catch(() => command('show_notify')).catch(() => {})
  return true
}

export const hideDesktopRing = (): void => void shell?.command('hide_call_ring').catch(() => {})
