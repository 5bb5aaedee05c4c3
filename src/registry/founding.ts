/** What a network begins with, made from what each of its relays says of itself. The same rows come to it later, by votes. */
import { enc, gConcat } from '../base/bytes.ts'
import { encode } from '../wire/index.ts'
import { book, genesis, ROLE, ROW, type BookRow, type Row, type Work } from '../wire/names/index.ts'
import { RULES } from './genesis.ts'
import { digest, GRID_S, operatorId, NET } from './hashes.ts'
import { PRICES, writePrices } from './prices.ts'
import { compareKeys } from './buckets.ts'
import { writeTech } from './tech.ts'

/** Of each operator, however many relays it has: nobody outvotes the others by buying machines. */
const OPERATOR_WEIGHT = 1000
const HOUR_S = 3600

/** A relay, as its operator tells of it. */
export interface Station {
  key: Uint8Array
  voteKey: Uint8Array
  /** A word that all relays of one operator share. */
  operator: string
  host: string
  port: number
  keepMailDays: number
  /** Where its income goes. */
  reward?: Uint8Array
}

/** Without weight: that follows from who else is there. */
export const tableRow = ({ key, voteKey, operator }: Pick<Station, 'key' | 'voteKey' | 'operator'>): Row =>
  ({ key, voteKey, weight: 0, flags: 0, operator: operatorId(operator), room: undefined })

export function bookRowOf({ key, host, port, keepMailDays, reward = new Uint8Array(32) }: Omit<Station, 'voteKey' | 'operator'>): BookRow {
  return {
    key, roles: ROLE.clients | ROLE.resolver | ROLE.keeper | ROLE.collector | ROLE.entry, level: keepMailDays >= 97 ? 3 : keepMailDays >= 60 ? 2 : 1,
    group: groupOf(host), reward, overlay: '', addresses: [{ kind: 1, tls: 0, port, host }],
  }
}

/** Relays whose addresses lie this close count as one operator's, whatever they say. Nothing for those of a trial on one machine. */
export function groupOf(host: string): Uint8Array {
  if (host.startsWith('127.')) return new Uint8Array(8)
  const numbers = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.\d{1,3}$/.exec(host)?.slice(1).map(Number)
  return numbers ? Uint8Array.of(4, ...numbers, 0, 0, 0, 0) : gConcat(Uint8Array.of(5), digest('group', enc(host)).subarray(0, 7))
}

/** `isAway`: a relay that signs nothing, and counts for nothing until it does again. */
export function weigh(rows: readonly Row[], isAway: (row: Row) => boolean = () => false): Row[] {
  const operatorOf = ({ operator }: Row): string => operator.join()
  const present = new Map<string, number>()
  for (const row of rows) if (!isAway(row)) present.set(operatorOf(row), (present.get(operatorOf(row)) ?? 0) + 1)
  return rows.map((row) => isAway(row)
    ? { ...row, weight: 0, flags: ROW.signs | ROW.inactive }
    : { ...row, weight: Math.floor(OPERATOR_WEIGHT / present.get(operatorOf(row))!), flags: ROW.signs })
}

/** For free claims, and for all else. It never changes while a network lives. */
export const WORK: readonly [Work, Work] = [40_000, 3000].map((difficulty) =>
  ({ memoryKiB: 1024, passes: 1, difficulty, preBits: 8 })) as [Work, Work]
/** On one's own machine, where nobody takes a million names. */
export const TRIAL_WORK: readonly [Work, Work] = [{ ...WORK[0], difficulty: 50 }, { ...WORK[1], difficulty: 50 }]

export interface Founding {
  stations: readonly Station[]
  /** Unix seconds. The network is dated back by an hour or two: clients ask one that is younger than some minutes for nothing. */
  now: number
  work?: readonly [Work, Work]
  /** A certified header of a network that lost its signers: its names go on. */
  older?: Uint8Array
  /** The network that its money began in. */
  home?: Uint8Array
  /** Money that comes at its time, in 48 bytes each. */
  grants?: readonly Uint8Array[]
  /** How far apart the points are that wallets look at. */
  gridS?: number
}

export function writeGenesis({ stations, now, work = WORK, older, home, grants = [], gridS = GRID_S }: Founding): Uint8Array {
  const sorted = [...stations].sort((a, b) => compareKeys(a.key, b.key))
  return encode(genesis, {
    magic: undefined, rules: RULES, net: NET, slot: (Math.floor(now / HOUR_S) - 1) * HOUR_S, table: weigh(sorted.map(tableRow)),
    book: encode(book, sorted.map(bookRowOf)), claimWork: work[0], entryWork: work[1], tech: writeTech(gridS), money: writePrices(PRICES, home), grants: [...grants], older,
  })
}
