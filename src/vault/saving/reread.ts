/** The state in memory is replaced by what is stored: after another tab wrote, and before this one becomes the writer. */
import { bytesEq, hex } from '../../base/bytes.ts'
import { messageOf } from '../../base/errors.ts'
import { account_address, account_sign } from '../../core/index.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import { ports } from '../ports.ts'
import { openRecord, parseRecord } from '../record/record.ts'
import { amSecondary } from '../role.ts'
import { keys } from '../secrets.ts'
import { adoptPick, vaultBootPick } from './copies.ts'
import { loadInner } from './inner.ts'
import { tickets } from './tickets.ts'

/**
 * Opens the stored record under the key in memory. False: there is none, it has another key or is damaged, or a store
 * gives no answer; memory is then as it was. Never raises.
 */
export const rehydrateFromVault = async (): Promise<boolean> => (await rereadVault()) === 'read'

/** What came of it; "silent": a store gave no answer, which says nothing about the record. */
export async function rereadVault(): Promise<'read' | 'none' | 'foreign' | 'silent'> {
  const key = keys.vaultKey
  const pick = await vaultBootPick()
  if (!key || key !== keys.vaultKey || run.locking || run._wiped || pick.err) return 'silent'
  if (pick.raw === null) return 'none'
  try {
    loadInner(openRecord(parseRecord(pick.raw)!, key))
  } catch {
    // Not this key's record any more, or no record of ours.
    return 'foreign'
  }
  adoptPick(pick)
  tickets.forgive()
  afterReread()
  return 'read'
}

function afterReread(): void {
  const identityChanged = syncIdentity()
  try {
    // A read-only tab never completes or deletes shared pieces; it does so once it becomes the writer.
    if (!amSecondary()) ports.resumeFiles()
    ports.stateReplaced(identityChanged)
  } catch (error) {
    console.error('Zelna: after reading the record again:', messageOf(error))
  }
}

/** Brings the own key and address in line with the account in memory; true when the identity is another one. */
export function syncIdentity(): boolean {
  try {
    const sign = account_sign(state.account!)
    if (bytesEq(sign, state.mySign)) return false
    const address = account_address(state.account!)
    Object.assign(state, { mySign: sign, myAddr: address, myKey: hex(sign) })
    return true
  } catch {
    return false
  }
}
