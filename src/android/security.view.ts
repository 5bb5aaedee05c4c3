/** What the security settings say on a phone alone: when it locks, on what the password hangs, and which account is set aside. */
import { html, nothing, render } from 'lit-html'
import { device } from '../base/device.ts'
import { shellOffers } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { el, make } from '../kit/index.view.ts'
import { panicBound } from '../lock/index.ts'
import { bkLastCopy, fmtDate, hasCopy } from '../store/index.ts'
import { hasVault, keys, ksOf } from '../vault/index.ts'
import { canBringBack, ksUnquarantine } from './accounts.ts'
import { devKsOn } from './device-secret.ts'
import { phoneKeys } from './key-store.ts'
import { BGLOCK, bgLockCfg, lockArm } from './lock.ts'
import { setAside } from './set-aside.ts'

/** A place of its own behind a row or a group of the page. */
function place(id: string, behind: Element | null | undefined, tag: 'div' | 'label' = 'div', className = ''): HTMLElement | undefined {
  const standing = el(id)
  if (standing || !behind) return standing ?? undefined
  const made = make(tag, className)
  made.id = id
  behind.after(made)
  return made
}

export function paintPhoneSecurity(): void {
  const lock = place('bgLockRow', el('autoLockSel')?.closest('.row'), 'label', 'row')
  if (!lock) return
  // A key that is remembered would open the account without the phone's own.
  el('rememberRow')!.hidden = true
  render(lockRow(), lock)
  const passwords = el('panicChange')?.closest('.group')
  render(bindingLine(), place('ksState', passwords)!)
  if (hasVault() && phoneKeys.on() && panicBound() === false) el('panicState2')!.textContent += ` · ${t('panic.unbound')}`
  void paintSetAside(passwords)
}

function lockRow(): unknown {
  const locked = hasVault()
  const alone = shellOffers('ZelnaVault.lockAway') && devKsOn()
  const applies = locked || alone
  const hint = t(locked ? 'set.bglock_hint' : alone ? 'set.bglock_dev' : 'set.bglock_needpw')
  const off = !applies || (globalThis as { ZELNA_BGLOCK?: unknown }).ZELNA_BGLOCK === false
  const change = ({ target }: Event): void => {
    device.turn(BGLOCK, (target as HTMLInputElement).checked)
    void lockArm()
  }
  return html`
    <span class="words"><span>${t('set.bglock')}</span><span>${hint}</span></span>
    <input class="switch" type="checkbox" role="switch" id="bgLockToggle" .checked=${applies && bgLockCfg()} ?disabled=${off} @change=${change}>`
}

/** A password that works on this phone alone, and no copy of the account anywhere: the one thing to warn of here. */
function bindingLine(): unknown {
  if (!hasVault()) return nothing
  const binding = ksOf(keys.vaultKey)
  if (!binding) return html`<p class="group-hint">${t('ks.stateNone')}</p>`
  const lvl = t(`ks.lvl.${['strongbox', 'sw'].includes(binding.lvl) ? binding.lvl : 'tee'}`)
  const copy = hasCopy() ? t('ks.bkAt', { date: fmtDate(bkLastCopy()) }) : t('ks.bkNone')
  return html`<p class="group-hint ${hasCopy() ? '' : 'warn'}">${t('ks.state', { lvl })} · ${copy}</p>`
}

/** Each account that was set aside, while it could be opened: its key may answer again at any time. */
async function paintSetAside(beside: Element | null | undefined): Promise<void> {
  const all = await Promise.all(setAside().map(async (aside) => ((await canBringBack(aside)) ? aside : undefined)))
  const back = all.filter((aside) => aside !== undefined)
  if (!back.length) return el('ksUnq')?.remove()
  const rows = el('ksUnq') ?? make('div', 'group')
  rows.id = 'ksUnq'
  render(back.map((aside) => html`
    <div class="row">
      <span class="words"><span>${t('ks.unqHint')}</span><span>${fmtDate(aside.ts)}</span></span>
      <button class="btn ks-unq" type="button" @click=${() => ksUnquarantine(aside)}>${t('ks.unq')}</button>
    </div>`), rows)
  if (!rows.isConnected) beside?.after(rows)
}
