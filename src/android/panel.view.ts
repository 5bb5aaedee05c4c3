/** What stands on the unlock screen when the phone's key doesn't answer. */
import { uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { el, make, openModal } from '../kit/index.view.ts'
import { wipeLocalData } from '../lock/index.ts'
import { wipeReload } from '../vault/index.ts'
import { ksRestoreFromExport } from './accounts.ts'
import { dev } from './device-secret.ts'
import { verdictOn } from './lost.ts'

function panel(): { msg: HTMLElement; restore: HTMLElement; erase: HTMLElement; box: HTMLElement } {
  const standing = el('unlockKs')
  if (standing) return { box: standing, msg: el('unlockKsMsg')!, restore: el('unlockKsRestore')!, erase: el('unlockKsDelete')! }
  const box = make('div', 'keytrouble')
  box.id = 'unlockKs'
  const msg = make('p')
  msg.id = 'unlockKsMsg'
  msg.setAttribute('role', 'alert')
  const button = (id: string, look: string, text: string, press: () => unknown): HTMLButtonElement => {
    const made = make('button', look, t(text))
    made.id = id
    made.type = 'button'
    made.addEventListener('click', press)
    return made
  }
  const restore = button('unlockKsRestore', 'btn', 'ks.restore', () => void ksRestoreFromExport())
  const erase = button('unlockKsDelete', 'btn quiet danger', 'ks.delete', async () => {
    if (!(await uiConfirm(t('ks.deleteConfirm'), { danger: true, ok: t('ks.delete') }))) return
    wipeLocalData(true)
    await wipeReload()
  })
  box.append(msg, button('unlockKsRetry', 'btn primary', 'ks.retry', () => location.reload()), restore, erase)
  el('mUnlock')!.append(box)
  return { box, msg, restore, erase }
}

/**
 * Over the password field, which stays: the key may answer at the next try. Until then no password that is bound to it does anything,
 * nor does the emergency one.
 */
export async function showKeyTrouble(code: string): Promise<void> {
  let { msg, lost } = await verdictOn(code)
  if ((code === 'absent' || code === 'invalid') && dev.held?.udr && !dev.held.canUdr) {
    // The system deleted it with the screen lock: it won't turn up.
    msg = 'ks.devLockGone'
    lost = true
  }
  const shown = panel()
  shown.msg.textContent = t(msg)
  shown.restore.hidden = shown.erase.hidden = !lost
  el('unlockReset')!.hidden = true
  el('unlockErr')!.textContent = ''
}

/** An account without a password has nothing else on its unlock screen. */
export async function standWithoutKey(code: string): Promise<never> {
  openModal('mUnlock')
  for (const id of ['app', 'mSet']) el(id)?.toggleAttribute('inert', true)
  el('bootCover')?.remove()
  el('unlockForm')!.hidden = true
  await showKeyTrouble(code)
  return new Promise(() => {})
}

export const closeKeyTrouble = (): void => el('unlockKs')?.remove()
