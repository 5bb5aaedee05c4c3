/** What the last second did to a chat or a person, read again from the note. Once, before the record is loaded. */
import { keepOwed, queueClearing } from '../messaging/index.ts'
import { state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { plugNote } from '../vault/index.ts'
import { withdraw } from './invites.ts'
import { emptied, keepWay, part } from './remove.ts'

export function joinContacts(): void {
  plugNote('cleared', (key: PeerKey, where: 'both' | 1) => {
    const c = state.contacts[key]
    if (!c) return
    if (where === 'both') queueClearing(key)
    else keepOwed(key)
    emptied(c)
    toForget(key)
  })
  plugNote('parted', (key: PeerKey) => {
    const c = state.contacts[key]
    if (!c) return
    part(key, c)
    toForget(key)
  })
  plugNote('parting', (key: PeerKey) => {
    const c = state.contacts[key]
    if (!c) return
    keepWay(key, c)
    toForget(key)
  })
  plugNote('revoked', (label: string) => withdraw(Number(label)))
  plugNote('name', (key: PeerKey, name: string) => {
    const c = state.contacts[key]
    if (c) c.name = name
  })
  plugNote('muted', (key: PeerKey, muted: boolean) => {
    const c = state.contacts[key]
    if (c) c.muted = muted
  })
  plugNote('blocked', (key: PeerKey, blocked: boolean) => {
    const c = state.contacts[key]
    if (c) Object.assign(c, { blocked, unknown: false })
  })
}

/** The store deletes what is named here as soon as it can. */
function toForget(key: PeerKey): void {
  if (!state.archGone.includes(key)) state.archGone.push(key)
}
