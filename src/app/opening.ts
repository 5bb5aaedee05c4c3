/**
 * From the stored record to the inner state: with which key it is opened, and whether the person is asked for anything.
 * A record that nothing can open is never silently replaced, and a store that gives no answer is never an empty one.
 */
import { device } from '../base/device.ts'
import { uiConfirm } from '../base/screens.ts'
import { shell } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { keys, NOT_TRIED, notTried, openInner, parseRecord, trySessUnlockWrapped, type InnerText, type StoredRecord, type VaultPick } from '../vault/index.ts'

/** What the stored text is, told by its form alone. */
export type Shape =
  | { kind: 'none' }
  /** Written before records were sealed: the inner state itself. */
  | { kind: 'plain'; text: string }
  | { kind: 'device'; record: StoredRecord }
  | { kind: 'password'; record: StoredRecord }
  /** Neither: a broken record, or one of a later format. It keeps every byte until its owner decides. */
  | { kind: 'damaged' }

export function shapeOf(raw: Extract<VaultPick, { err?: undefined }>['raw']): Shape {
  if (!raw) return { kind: 'none' }
  const record = parseRecord(raw)
  if (!record) return typeof raw === 'string' && isInnerState(raw) ? { kind: 'plain', text: raw } : { kind: 'damaged' }
  if (record.mode === 'dev' || !record.salt) return { kind: 'device', record }
  return record.blob ? { kind: 'password', record } : { kind: 'damaged' }
}

function isInnerState(text: string): boolean {
  try {
    const { account, enc } = JSON.parse(text) as { account?: unknown; enc?: unknown }
    return typeof account === 'string' && enc === undefined
  } catch {
    return false
  }
}

export type Opened =
  | { kind: 'inner'; text: InnerText }
  /** Nothing stored, or a reset its owner agreed to: a new account. `consented` tells the second. */
  | { kind: 'new'; consented: boolean }
  /** Nothing was changed, and the page says why it stands still. */
  | { kind: 'stopped'; message: string }

/** In a shell there is no tab to close. */
const noStore = (): string => t(shell() ? 'boot.vaultIo' : 'boot.storeUnavail')

/**
 * `unlock`: the unlock screen, which gives the inner text once a password opened the record. For null it shows its damaged
 * form, which ends only in a reset.
 */
export async function openStored(pick: VaultPick, unlock: (record: StoredRecord | null) => Promise<InnerText>): Promise<Opened> {
  if (pick.err === 'corrupt') return { kind: 'inner', text: await unlock(null) }
  if (pick.err === 'full') return { kind: 'stopped', message: t('boot.full') }
  // A browser that closes its stores to this page has no account to speak of.
  if (pick.err) return { kind: 'stopped', message: device.get('zelna') === null ? noStore() : t('boot.vaultIo') }

  const shape = shapeOf(pick.raw)
  switch (shape.kind) {
    case 'none':
      return keys.deviceSecret ? { kind: 'new', consented: false } : { kind: 'stopped', message: noStore() }
    case 'plain':
      return { kind: 'inner', text: shape.text }
    case 'damaged':
      return { kind: 'inner', text: await unlock(null) }
    case 'password':
      return { kind: 'inner', text: (await trySessUnlockWrapped(shape.record)) ?? (await unlock(shape.record)) }
    case 'device': {
      if (!keys.deviceSecret) return { kind: 'stopped', message: noStore() }
      try {
        return { kind: 'inner', text: openInner(shape.record, keys.deviceSecret) }
      } catch (error) {
        const trouble = notTried(error)
        if (trouble) return { kind: 'stopped', message: t(NOT_TRIED[trouble.kind]) }
        const reset = await uiConfirm(t('boot.decryptFail'), { danger: true, ok: t('boot.reset') })
        return reset ? { kind: 'new', consented: true } : { kind: 'stopped', message: t('boot.vaultIo') }
      }
    }
    default:
      return shape satisfies never
  }
}
