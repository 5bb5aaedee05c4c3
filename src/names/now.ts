/** How things stand with names. Every screen reads it; only the names' room, which comes late, changes it. */
import { signal } from '../base/signal.ts'
import { conversationGone } from '../state/news.ts'
import { state } from '../state/state.ts'
import { plugFields } from '../vault/index.ts'
import { doubt } from './own/put-back.ts'
import type { OwnRecord } from './own/record.ts'
import type { NamesState } from './types.ts'

export const namesMoved = signal()
/** Somebody pressed a link inside a small site, or typed an address in its window. */
export const siteAsked = signal<{ act: string; host: string; target?: string }>()

let now: NamesState = { names: [], network: 'none' }
export const namesState = (): NamesState => now

export function tellNames(next: NamesState): void {
  now = next
  namesMoved.emit()
}

/** Whom a name led to goes with them. */
export function forgetPerson(person: string): void {
  const pins = (state.nsVault['nsPins'] ?? {}) as Record<string, { key?: string; contact?: string }>
  for (const [name, { key, contact }] of Object.entries(pins)) if (key === person || contact === person) delete pins[name]
}

/**
 * An old copy of the account is in use again. Names may have been taken since, and their keys must serve no others. The device's own
 * mark tells only of copies that came from elsewhere.
 */
export function namesPutBack(): void {
  const { nsMaster, ns = { v: 1, next: 0, names: [] } } = state.nsVault
  const own = ns as OwnRecord
  if (nsMaster === undefined || own.v !== 1) return
  doubt(own)
  state.nsVault.ns = own
}

/** The account's record carries what names keep in it (record.ts), whether or not their room ever comes. */
export function joinRecord(): void {
  conversationGone.on(forgetPerson)
  plugFields({
    nsv: { save: () => (Object.keys(state.nsVault).length ? state.nsVault : undefined), load: () => namesMoved.emit() },
  })
}
