/** The inner state as one text: written whole on every save, and loaded whole or not at all. */
import { bytesEq, hex } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { messageOf } from '../../base/errors.ts'
import type { Piece } from '../../base/pieces.ts'
import { account_address, account_sign } from '../../core/index.ts'
import { recordReplaced } from '../../state/news.ts'
import { clearState, state, type State } from '../../state/state.ts'
import type { Contact, InviteRecord, PeerKey } from '../../state/types.ts'
import { ports } from '../ports.ts'
import { RECORD_FIELDS, type RecordField } from '../record/fields.ts'
import { objectPieces, piecesText } from '../record/pieces.ts'
import { isPlain } from '../record/record.ts'
import { saveDrop } from './pending.ts'

const QUEUE_LABELS = 'zelna_qlabels'
const GUARDED_LABELS = 'zelna_qpow'
const OLD_INVITES = 'zelna_invites'

/** What goes on through a load: the open chat, the own key until it is compared, and what only ever rises. */
const SURVIVES: readonly (keyof State)[] = [
  'selected', 'selfStatus', 'mySign', 'myKey', 'myAddr', 'myCard', 'myEp', '_pfSeq', '_mut', '_healBusy', 'sxStats',
  '_vgen', '_vgenSer', '_vgenLoaded', '_vgenMirAt', '_vgenMirT', '_avHere',
]

const fields = Object.entries(RECORD_FIELDS) as [string, RecordField<unknown>][]

export const stateToInner = (): string => piecesText(innerPieces())

export function innerPieces(): Piece[] {
  if (!state.account) throw new Error('no-account')
  return objectPieces(fields.map(([name, field]) => [name, field.json()]))
}

/** Replaces the state by a stored one. An error leaves the old state as it was. */
export const loadInner = (text: string): void => readInner(text)()

/** Decodes and checks everything first, and gives what then puts it into memory. */
export function readInner(text: string): () => void {
  const inner: unknown = JSON.parse(text)
  if (!isPlain(inner)) throw new Error('vault: the record is not an inner state')
  const sound = fields.map(([name, field]) => [field, field.check(inner[name])] as const)
  return () => takeInner(inner, sound)
}

function takeInner(inner: Record<string, unknown>, sound: (readonly [RecordField<unknown>, unknown])[]): void {
  const picture = state.myAvatar?.id
  clearState(SURVIVES)
  for (const [field, value] of sound) field.load(value)
  if (state.myAvatar?.id !== picture || !picture) state._avHere = null
  state._outqTotal = Object.values(state.channels).reduce((sum, channel) => sum + (channel.outq?.length ?? 0), 0)
  state._bootSel = chatToReopen(inner['contacts'])
  migrateAvatars()
  foldOldInvites()
  labelsDue = true
  saveDrop()

  try {
    ports.loadSelfHeal(inner)
  } catch (error) {
    console.error('Zelna: after loading the record:', messageOf(error))
  }
  recordReplaced.emit({ identityChanged: syncIdentity() })
}

/** Brings the own key and address in line with the account in memory; true when the identity is another one. */
export function syncIdentity(): boolean {
  try {
    const sign = account_sign(state.account!)
    if (bytesEq(sign, state.mySign)) return false
    const address = account_address(state.account!)
    Object.assign(state, { mySign: sign, myAddr: address, myKey: hex(sign) })
    return true
  } catch {
    return false
  }
}

function chatToReopen(contacts: unknown): PeerKey | null {
  const marked = isPlain(contacts) ? Object.entries(contacts).find(([, contact]) => isPlain(contact) && contact['open'] === 1) : undefined
  return marked?.[0] ?? null
}

/** Records from before avatars: whom the person added gets to see the own picture. */
function migrateAvatars(): void {
  if (state.avMig) return
  for (const contact of Object.values(state.contacts)) if (!contact.saved) contact.avOk = avMigAdded(contact)
  state.avMig = true
}

/** Whether the person added this contact, as far as an older record can tell. */
function avMigAdded(c: Contact): boolean {
  if (c.unknown || c.blocked || c.bot) return false
  if (c.card) return true
  if (typeof c.viaLabel === 'number') return false
  if ((c.archSeq ?? 0) > 0) return true
  return c.messages.find((message) => message.who === 'me' || message.who === 'them')?.who === 'me'
}

const numbersIn = (key: string): number[] => {
  try {
    const stored: unknown = JSON.parse(device.get(key) ?? '')
    return Array.isArray(stored) ? stored.filter(Number.isInteger) : []
  } catch {
    return []
  }
}

let labelsDue = false
let foldedInvites = false

/** The writer's half of a load, right before it saves: the queues of a loaded record's invites are polled again. */
export function settleQueueLabels(): void {
  if (!labelsDue) return
  labelsDue = false
  const stored = numbersIn(QUEUE_LABELS)
  const all = [...new Set([...stored, ...state.invites.map((invite) => invite.label).filter(Number.isInteger)])]
  if (all.length !== stored.length) device.set(QUEUE_LABELS, JSON.stringify(all))
  // Relays take nothing into the queues that strangers find without proof of work, on this device too.
  const guarded = state.invites.filter((invite) => invite['pow']).map((invite) => invite.label)
  if (guarded.length) device.set(GUARDED_LABELS, JSON.stringify(guarded))
}

/** Invites once lay open beside the record. They move in, and their old place is emptied once a record that holds them is safe. */
function foldOldInvites(): void {
  try {
    const old: unknown = JSON.parse(device.get(OLD_INVITES) ?? '')
    if (!Array.isArray(old) || !old.length) return
    const known = new Set(state.invites.map((invite) => invite.label))
    state.invites.push(...(old as InviteRecord[]).filter((invite) => isPlain(invite) && !known.has(invite.label)))
    foldedInvites = true
  } catch {
    // Nothing there, or nothing readable.
  }
}

/** A record holding the current state is on the disk. */
export function forgetOldInvites(): void {
  if (!foldedInvites) return
  foldedInvites = false
  device.remove(OLD_INVITES)
}
