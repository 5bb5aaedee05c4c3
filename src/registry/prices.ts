/** What names cost, in millionths of a V, as the first block of a network says for ever. */
import { encode, record, u8, type Field, type ValueOf } from '../wire/index.ts'
import { constant, decodeWhole, hash, n64, zeros, type Genesis } from '../wire/names/index.ts'
import { NET } from './hashes.ts'
import { gridOf } from './tech.ts'

export const V = 1_000_000

const tuple = <const N extends number>(many: N): Field<number[]> => ({
  least: many * n64.least,
  write: (to, values) => values.forEach((value) => n64.write(to, value)),
  read: (from) => Array.from({ length: many }, () => n64.read(from)),
})

const layout = record({
  version: constant(Uint8Array.of(1, NET)),
  /** By tier, from the shortest names on. The last one is free. */
  prices: tuple(5),
  transferPercent: u8,
  transferLeast: n64,
  fundPercent: u8,
  /** Of a transfer. The first is the ordinary one. */
  fees: tuple(3),
  /** Of a paid claim that came too late. */
  keptPercent: u8,
  /** The network that this one's money began in, where it goes on from an older one; else zeros. */
  home: hash,
  room: zeros(103),
})
const NO_HOME = new Uint8Array(32)

export interface Prices {
  prices: readonly number[]
  fees: readonly number[]
  keptPercent: number
}

export const writePrices = ({ prices, fees, keptPercent }: Prices, home: Uint8Array = NO_HOME): Uint8Array =>
  encode(layout, { version: undefined, prices: [...prices], transferPercent: 0, transferLeast: 0, fundPercent: 0, fees: [...fees], keptPercent, home, room: undefined })

const grant = record({ at: n64, v: n64, address: hash })
/** Money that comes at its time. */
export type Grant = ValueOf<typeof grant>

export interface Money extends Prices {
  grants: readonly Grant[]
  /** Seconds between the points that wallets look at. */
  gridS: number
  /** Where money began in an older network: all keys of accounts follow from that one, however often it started over. */
  home?: Uint8Array
}
export function readMoney({ money, grants, tech }: Pick<Genesis, 'money' | 'grants' | 'tech'>): Money {
  const { prices, fees, keptPercent, home } = decodeWhole(layout, money)
  return {
    prices, fees, keptPercent, gridS: gridOf({ tech }), grants: grants.map((one) => decodeWhole(grant, one)),
    ...(home.some((byte) => byte) && { home: home.slice() }),
  }
}

/** Nobody can ever pay where a network began with nothing. */
export const hasMoney = ({ grants, home }: Pick<Money, 'grants' | 'home'>): boolean => grants.length > 0 || !!home

export const PRICES: Prices = { prices: [5000 * V, 500 * V, 50 * V, 10 * V, 0], fees: [V / 100, V / 10, V], keptPercent: 5 }

export const priceOf = ({ prices }: Prices, tier: number): number => prices[tier - 1] ?? 0

/** What a paid claim costs when somebody else was first. */
export const keptOf = (prices: Prices, tier: number): number => {
  const price = priceOf(prices, tier)
  return Math.min(price, Math.max(Math.floor(price * prices.keptPercent / 100), prices.fees[0]!))
}
