/** What the account's record holds of own names beside what all registries share, and the keys that this one gives them. */
import { hex } from '../../base/bytes.ts'
import { ownerKey, ownerSeed } from '../../registry/index.ts'
import { changeName, changeOwn, findOwn, ownRecord, type KeptName, type OwnRecord } from '../own/record.ts'

type Hex = string

// Keys of names that came from somebody else stand apart from one's own, so that none is ever given away twice.
/** Generations of keys that somebody may give a name to. */
export const GIVEN = 0x4000_0000
/** Numbers of names that were given to the account. */
export const ADOPTED = 0x2000_0000

/** Names of five letters and more are paid by work alone. */
export const FREE_TIER = 4

/** A claim on its way. Times in Unix seconds. */
export interface Seeking {
  by: 'work' | 'voucher'
  /** Hides the name until it is revealed. */
  sigma: Hex
  phase: 'commit' | 'proving' | 'sent' | 'check' | 'revealed' | 'pending'
  due: number
  /** The account hides when it writes. */
  isHeld?: boolean | undefined
  /** A note of one's own, to which a voucher's worth comes back when somebody else was first. */
  refund?: Hex
  /** Entries, as the outbox names them. */
  commit?: Hex
  reveal?: Hex
  /** The week that the commit's work counts in, and that week's first block. */
  week?: number
  anchor?: Hex
  sentAt?: number
  tookAt?: number
  revealAt?: number
  againAt?: number
  /** When the last reveal of this name may come: whose it is follows from there. */
  until?: number
  /** Both entries once more while nobody can see yet what became of them. */
  resendAt?: number
  revealAgainAt?: number
  /** A pin at which the name was looked for. */
  checkedAt?: Hex
  /** Claims in a row that no relay took: the next one waits for another pin than this. */
  remakes?: number
  pinWait?: Hex
  /** Why the last one came to nothing. */
  missed?: true
}

/** Other keys for a name: one's own, or somebody else's. It cannot be called back. */
export interface Change {
  at: number
  tries: number
  /** The entry that is out, and its number. */
  job?: Hex
  serial?: number
  /** Somebody else's. */
  to?: { owner: Hex; next: Hex; hint: Hex }
}

export interface Renewing {
  at: number
  /** The end of the lease that it began from. */
  from: number
  tries: number
  job?: Hex
  /** Somebody pressed. */
  urgent?: true
}

export interface FirstName extends KeptName {
  seeking?: Seeking
  change?: Change
  /** The last number that this device gave a change of keys. */
  changes?: number
  /** When the registry last took one. */
  changedAt?: number
  renewing?: Renewing
  /** A voucher on its way that makes it permanent. */
  forever?: Hex
  /** New keys, a transfer or a renewal that the registry never took. It stays until something is asked again, or the name is renewed. */
  hasFailed?: true
  /** How often a name that was given was moved to a key of one's own, unasked. */
  moved?: number
}

/** A place that was shown to somebody who gives a name. */
export interface Given {
  index: number
  at: number
  isUsed?: true
}
export interface FirstOwn extends OwnRecord {
  given?: Given[]
  nextGiven?: number
  nextAdopted?: number
}

export const firstOwn = (): FirstOwn | undefined => ownRecord()
export const findFirst = (ref: string): FirstName | undefined => findOwn(ref)
export const firstNames = (): readonly FirstName[] => firstOwn()?.names ?? []
export const changeFirst = (ref: string, edit: (name: FirstName) => void): boolean => changeName(ref, edit)
export const changeFirstOwn = (edit: (own: FirstOwn) => void): boolean => changeOwn(edit)

/** The hash of any of the account's keys. */
export function hashAt(master: Uint8Array, index: number, generation: number): Hex {
  const { hash, seed } = ownerKey(ownerSeed(master, index, generation))
  seed.fill(0)
  return hex(hash)
}

/** The key that a name has after its next change by its owner: the one in between signs that change, and is spent. */
export const afterChange = ({ key, owner = [key, 0] }: FirstName): readonly [index: number, generation: number] =>
  [owner[1] >= GIVEN ? key : owner[0], owner[1] + 2]
