/**
 * Upkeep of the own prekeys. Every change gives a new account and the request that publishes it: the account is saved
 * durably before the request leaves, or relays hand out keys that this device no longer holds.
 */
import { NOTHING } from '../base/bytes.ts'
import { Account, SPK_ROTATE_MS } from './accounts.ts'
import { publishRequest } from './bundles.ts'
import { result, type CoreResult } from './objects.ts'

export interface MintResult extends CoreResult {
  readonly account: Uint8Array
  /** How many one-time prekeys were made; 0 at the ceiling of the pool. */
  readonly minted: number
  readonly request: Uint8Array
}
export interface RotateResult extends CoreResult {
  /** A full copy, also when nothing changed. */
  readonly account: Uint8Array
  readonly changed: boolean
  readonly rotated: boolean
  /** Empty when nothing was rotated. */
  readonly request: Uint8Array
}

export const otk_count = (account: Uint8Array): number => new Account(account).oneTimeCount

export function mint_otks(account: Uint8Array, count: number): MintResult {
  const { blob, minted } = new Account(account).withOneTime(count >>> 0)
  return result<MintResult>('MintResult', { account: blob, minted, request: publishRequest(new Account(blob)) })
}

/** A rotation stamped in the future, by a clock that was ahead, counts as due: it would else put off the next for ever. */
export function rotate_spk_if_due(account: Uint8Array, nowMs: number): RotateResult {
  const own = new Account(account)
  const age = nowMs - own.rotatedAt
  if (age >= 0 && age < SPK_ROTATE_MS) {
    return result<RotateResult>('RotateResult', {
      account: account.slice(), changed: false, rotated: false, request: NOTHING,
    })
  }
  return rotate(own, nowMs, own.current.id)
}

/** Strictly above `aboveGen`: a relay refuses a base older than the one it serves. */
export function rotate_spk_force(account: Uint8Array, nowMs: number, aboveGen: number): RotateResult {
  const own = new Account(account)
  return rotate(own, nowMs, Math.max(own.current.id, aboveGen >>> 0))
}

function rotate(own: Account, nowMs: number, above: number): RotateResult {
  if (above === 0xffffffff) throw new RangeError('core: no prekey generation is left')
  const next = own.rotated(above + 1, nowMs)
  return result<RotateResult>('RotateResult', { account: next, changed: true, rotated: true, request: publishRequest(new Account(next)) })
}
