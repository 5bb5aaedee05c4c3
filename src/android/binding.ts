/** A password account becomes one that opens on this phone alone, after its owner was told what that means. */
import { unhex, wipeBytes } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { toast, uiAlert, uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { lockBusy } from '../lock/index.ts'
import { run } from '../state/run.ts'
import { bkBound } from '../store/index.ts'
import {
  activeHeader, dropPictureCode, forgetBaseline, keys, ksOf, loadSos, may, noteBinding, rekeyStaged, saveKeySwap,
  sosReseal, unboundByFault,
} from '../vault/index.ts'
import { ACKNOWLEDGED } from './accounts.ts'
import { phoneKeys } from './key-store.ts'

const UNBOUND = 'zelna_ks_fb'
const NOTICE_MS = 600
const ROUNDS = 3

/** `copy` writes the account to a file: where the binding is only offered, it may wait, and a copy may be made before. */
export async function bindingKnown(copy?: () => Promise<unknown>): Promise<boolean> {
  if (!phoneKeys.on() || device.isOn(ACKNOWLEDGED)) return true
  if (copy) {
    if (!(await agreed(copy))) return false
  } else {
    await uiAlert(t('ks.notice'))
  }
  device.set(ACKNOWLEDGED, '1')
  return true
}

/** After a copy, or none, the question stands as before. */
async function agreed(copy: () => Promise<unknown>): Promise<boolean> {
  for (let round = 0; round < ROUNDS; round++) {
    let copying: Promise<unknown> | undefined
    const first = { text: t('ks.export'), go: () => void (copying = copy().catch(() => {})) }
    if (await uiConfirm(t('ks.notice'), { ok: t('ks.bind'), cancel: t('ks.later'), first })) return true
    if (!copying) return false
    await copying
  }
  return false
}

/** After a password was set: it is bound, or its owner hears why not, if need be at the next start. */
export function passwordSet(): void {
  if (ksOf(keys.vaultKey)) {
    bkBound()
    device.set(ACKNOWLEDGED, '1')
  } else if (unboundByFault.last) {
    device.set(UNBOUND, '1')
    // An import ends this page.
    if (!run.locking) sayUnbound()
  }
  unboundByFault.last = false
}

function sayUnbound(): boolean {
  const due = device.isOn(UNBOUND) && !ksOf(keys.vaultKey)
  device.remove(UNBOUND)
  if (due) setTimeout(() => void uiAlert(t('ks.fallback')), NOTICE_MS)
  return due
}

const mayBind = (): boolean => phoneKeys.on() && !!keys.vaultKey && !!keys.vaultSaltHex && !keys.vaultKdfLegacy && !ksOf(keys.vaultKey)
  && !rekeyStaged() && may('change')

let binding = false

/** What opens the account now is what the password gives, so it can be bound without asking for it again. */
async function ksMigrate(): Promise<boolean> {
  const header = activeHeader()
  if (binding || !mayBind() || !header?.kdf?.m || header.kdf.ks || header.salt !== keys.vaultSaltHex) return false
  binding = true
  lockBusy('keyswap', true)
  const old = keys.vaultKey!
  let bound: Uint8Array | undefined
  let sos: ReturnType<typeof loadSos> = null
  try {
    const reserved = await phoneKeys.pending()
    const salt = unhex(header.salt!)
    bound = noteBinding(await phoneKeys.bind(old, salt, reserved, 'vault'), reserved)
    if (keys.vaultKey !== old || run.locking) throw new Error('overtaken')
    sos = loadSos()
    keys.vaultKey = bound
    forgetBaseline()
    if (!(await saveKeySwap())) throw new Error('not saved')
    if (sos) sosReseal(sos, 'under the bound vault')
    dropPictureCode()
    wipeBytes(old)
    bkBound()
    toast(t('ks.bound'))
    return true
  } catch {
    // The account stays as it was, and the next unlock offers it again.
    if (keys.vaultKey === bound && bound) {
      keys.vaultKey = old
      // An alert that was made anew meanwhile is sealed with the key that dies here.
      sosReseal(sos, 'after a binding that came to nothing')
      forgetBaseline()
    }
    wipeBytes(bound)
    return false
  } finally {
    binding = false
    lockBusy('keyswap', false)
  }
}

/** Offers what an open account still lacks. */
export async function offerBinding(copy: () => Promise<unknown>): Promise<void> {
  if (!sayUnbound() && mayBind() && (await bindingKnown(copy))) await ksMigrate()
}
