/** The state in memory is replaced by what is stored: after another tab wrote, and before this one becomes the writer. */
import { run } from '../../state/run.ts'
import { openInner, parseRecord } from '../record/record.ts'
import { keys } from '../secrets.ts'
import { adoptPick, vaultBootPick } from './copies.ts'
import { readInner } from './inner.ts'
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
  let replace: () => void
  try {
    replace = readInner(openInner(parseRecord(pick.raw)!, key))
  } catch {
    // Not this key's record any more, or no record of ours.
    return 'foreign'
  }
  // First, so that whoever hears of the new state and saves writes over this record, not against it.
  adoptPick(pick)
  tickets.forgive()
  replace()
  return 'read'
}
