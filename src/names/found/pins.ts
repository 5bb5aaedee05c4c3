/**
 * Who a name led to first. A name that changes its owner is said to have a new one, never to be stolen, and does not open the chat
 * with the person that it once led to.
 */
import { now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { keepField, namesRecord } from '../record.ts'
import type { Known } from '../types.ts'

const MOST_PINS = 512

export interface Pin {
  /** The first owner seen, by what stays when their keys change. */
  op: string
  /** Milliseconds: when it was made, and when the name last answered. */
  at: number
  seen: number
  /** The person in the name's address. */
  key?: PeerKey
  contact?: PeerKey
  /** Since when somebody else owns it, and who. */
  nos?: number
  op2?: string
  /** Of a domain: its site is remembered. */
  bm?: true
  /** Unix seconds: when it is looked up again unasked. */
  nx?: number
}

const isOfUse = ({ contact, bm }: Pin): boolean => !!contact || !!bm

/** By the name as it is written: "@anna". */
export const pins = (): Readonly<Record<string, Pin>> => namesRecord().nsPins ?? {}

export function keepPin(name: string, pin: Pin): void {
  const kept = Object.entries({ ...pins(), [name]: pin })
  if (kept.length > MOST_PINS) {
    // Whoever became a contact stays, and so do remembered sites; of the others those whose names nobody asked for longest go.
    kept.sort(([, a], [, b]) => Number(isOfUse(a)) - Number(isOfUse(b)) || a.seen - b.seen)
    kept.splice(0, kept.length - MOST_PINS)
  }
  keepField('nsPins', Object.fromEntries(kept))
}

/** One registration of a name: whoever takes it next has another. */
export interface Owner {
  mark: string
  /** As earlier pages remembered an owner: a new one can copy it. */
  older: string
  /** Milliseconds. */
  since: number
}

/** What an answer says of the owner, beside what was seen before. `key`: the person in the address, where one is shown. */
export function seen(name: string, { mark, older, since }: Owner, key: PeerKey | undefined): Pin {
  const at = now()
  const { nos, op2: _before, ...pin } = pins()[name] ?? { op: mark, at, seen: at }
  // An older mark counts for the registration that it was seen in.
  if (pin.op === older && since <= pin.at) pin.op = mark
  const next: Pin = { ...pin, seen: at }
  // Whoever let the name run out and took it again shows the same person. A new owner can show them too, and then another: the mark stays.
  const isKnown = pin.op === mark || (!!key && key === pin.key)
  if (!isKnown) Object.assign(next, { nos: nos ?? at, op2: mark })
  else if (key) {
    // The address that was just proven, and not the one that the name led to once.
    next.key = key
    if (isContact(key)) next.contact = key
    else delete next.contact
  }
  keepPin(name, next)
  return next
}

export const isContact = (key: PeerKey): boolean => !!state.contacts[key] && !state.contacts[key].saved

export const known: Known = {
  personOf(name) {
    const pin = pins()[name.toLowerCase()]
    const person = pin?.contact ?? pin?.key
    return pin && !pin.nos && person && isContact(person) ? person : undefined
  },
  nameOf(person) {
    const found = Object.entries(pins()).find(([name, pin]) => name.startsWith('@') && (pin.contact ?? pin.key) === person)
    return found && { name: found[0], ...(found[1].nos ? { newOwnerSince: found[1].nos } : {}) }
  },
  sites: () => Object.entries(pins()).flatMap(([name, { bm, seen }]) => (bm ? [{ name, at: seen }] : [])),
  like(prefix) {
    const begin = prefix.toLowerCase().replace(/^@/, '')
    return Object.entries(pins()).filter(([name]) => name.startsWith(`@${begin}`))
      .sort(([a, pinA], [b, pinB]) => Number(!!pinB.contact) - Number(!!pinA.contact) || a.localeCompare(b))
      .map(([name, pin]) => ({ name, called: state.contacts[pin.contact ?? pin.key ?? '']?.name || name }))
  },
}
