/**
 * What the name service has to know of the client before it does anything: whether a relay offers it, and what it may do
 * just now. The service itself comes late, and asks here.
 */
import { relayOffers, type RelayEntry } from '../net/index.ts'
import { state } from '../state/state.ts'
import { standsInTheWay } from '../vault/index.ts'
import { namesMoved } from './now.ts'

export const NS_RELAY_CAP_NAMES = 2n
export const NS_RELAY_CAP_V2 = 8n

export const nsCapOf = (relay: RelayEntry): boolean => relayOffers(relay, NS_RELAY_CAP_NAMES)
export const nsV2CapOf = (relay: RelayEntry): boolean => relayOffers(relay, NS_RELAY_CAP_V2)

/** Asked before every operation. Any of them keeps something from happening. */
export const nsGates = () => ({
  secondary: standsInTheWay('reading'),
  migrated: standsInTheWay('moved'),
  wedged: standsInTheWay('stuck'),
  locking: standsInTheWay('locking'),
  wiped: standsInTheWay('wiped'),
  frozen: standsInTheWay('leaving'),
  invisible: state.selfStatus === 'invisible',
})

let announced = ''

/** Tells the open screens when one of the gates moved; called every moment or two. */
export function nsGatesPoke(): void {
  const now = JSON.stringify(nsGates())
  if (now === announced) return
  announced = now
  namesMoved.emit()
}

export interface NameLink {
  zone?: string
  label?: string
  sub?: string
  name?: string
}

/** A name as people write it: "@anna", "shop.anna.zone". */
export function nsRefOf(link: string | NameLink): string {
  if (typeof link === 'string') return link
  const { zone, label = '', sub, name = '' } = link
  if (!zone) return name
  return zone === 'nick' ? `@${label}` : `${sub ? `${sub}.` : ''}${label}.${zone}`
}
