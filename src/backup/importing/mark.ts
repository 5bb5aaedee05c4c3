/**
 * What this device remembers of an import beyond its end: it closes the page, or the power goes before all is back. The next
 * start tells it.
 */
import { device } from '../../base/device.ts'
import { nsReplacedBy } from '../../store/index.ts'
import { keys } from '../../vault/index.ts'

const MARK = 'zelna_import'
const DONE = 'done'
/** What went with the replaced account is gone; only the person has yet to hear of it. */
const CUT = 'cut'

/** Before the salt of an account that moves by code: it comes whole with its record, so there is nothing to tell. */
const MOVES = 'moves '

/** `salt`: that of the record which comes. An import that never landed leaves another one, and cut nothing off. */
export async function importBegins(salt: string, moves: boolean): Promise<void> {
  device.set(MARK, moves ? MOVES + salt : salt)
  nsReplacedBy(salt)
  await device.kept()
}
export const importEnds = (greets: boolean): unknown => (greets ? device.set(MARK, DONE) : device.remove(MARK))

export type ImportNews = 'cut' | 'done'
export function importNews(): ImportNews | undefined {
  const mark = device.get(MARK)
  if (mark === DONE) return 'done'
  return mark === CUT || (mark !== null && mark === keys.vaultSaltHex) ? 'cut' : undefined
}

/**
 * At the next start. The power may have gone before the emergency password of the replaced account did: it would erase this one.
 * Once only, since the next one is this account's own.
 */
export function endCutImport(): ImportNews | undefined {
  const news = importNews()
  if (keys.vaultSaltHex && device.get(MARK) === MOVES + keys.vaultSaltHex) {
    device.forget('account')
    device.remove(MARK)
  }
  if (news === 'cut' && device.get(MARK) !== CUT) {
    device.forget('account')
    device.set(MARK, CUT)
  }
  return news
}
export const importNewsTold = (): void => device.remove(MARK)
