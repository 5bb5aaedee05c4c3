/**
 * Faults on demand, and clocks that run ahead, so that a test sees losses and repairs that take a day. Where no program drives the
 * browser, none of it is ever asked for.
 */
import { driven } from './driven.ts'

export type LossPoint = 'depDrop' | 'ackDrop' | 'rxDrop' | 'initDrop'
/** A chance of each point, or how many times it is to fire. */
export type Chaos = { [Field in LossPoint | `${LossPoint}N` | 'seed']?: number }

/** What a script sets on the page itself. */
interface Orders {
  __chaos?: Chaos | undefined
  /** Other times for the healing of sessions, by their names. */
  __sx?: Record<string, unknown> | undefined
  __skew?: number
  /** So many deposits fail before they leave, or after the relays have them. */
  __blockDep?: number
  __dropAcks?: number
  __depLog?: number
  /** Calls for help that left, by the kind of the request and the relay. */
  __sosSent?: { op: number; url: string }[]
}
export const orders = globalThis as Orders

const SEED = 0x2545f491
/** One for all points. */
let generator = 0

export function setChaos(chaos: Chaos | undefined): void {
  orders.__chaos = chaos
  generator = 0
}

/** This point is to fail now. */
export function chaosOn(point: LossPoint): boolean {
  const chaos = driven && orders.__chaos
  if (!chaos) return false
  const left = chaos[`${point}N`]
  if (left! > 0) {
    chaos[`${point}N`] = left! - 1
    return true
  }
  const chance = chaos[point]
  if (!(chance! > 0)) return false
  generator ||= chaos.seed! | 0 || SEED
  generator ^= generator << 13
  generator ^= generator >>> 17
  generator ^= generator << 5
  return ((generator >>> 0) % 1_000_000) / 1_000_000 < chance!
}

/** Uses up one of so many. */
export function ordered(name: '__blockDep' | '__dropAcks'): boolean {
  if (!driven || !(orders[name]! > 0)) return false
  orders[name]!--
  return true
}

/** A time or a count of the healing, unless a test set another one. */
export function sxT<Value>(name: string, usual: Value): Value {
  return driven && orders.__sx && name in orders.__sx ? (orders.__sx[name] as Value) : usual
}
