/**
 * What names keep in the account's record. It is read here each time and kept nowhere else: another tab may have written
 * since, and a copy would put the old state over the new one.
 */
import { state } from '../state/state.ts'
import { may, save } from '../vault/index.ts'
import type { NamesRecord } from './types.ts'

export const namesRecord = (): Readonly<NamesRecord> => state.nsVault

/** False where nothing may be written. What must be on the disk before something leaves awaits `saveAhead('names')` behind it. */
export function keepField<Name extends keyof NamesRecord>(name: Name, value: NamesRecord[Name]): boolean {
  if (!may('change')) return false
  if (value === undefined) delete state.nsVault[name]
  else state.nsVault[name] = value
  save('names')
  return true
}
