/** The inner state as one text: written whole on every save, and loaded whole or not at all. */
import { bytesEq, hex } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { messageOf } from '../../base/errors.ts'
import type { Piece } from '../../base/pieces.ts'
import type { ValueName } from '../../base/values.ts'
import { account_address, account_sign } from '../../core/index.ts'
import { recordReplaced } from '../../state/news.ts'
import { clearState, state, type State } from '../../state/state.ts'
import type { Contact, InviteRecord, PeerKey } from '../../state/types.ts'
import type { InnerText } from '../types.ts'
import { ports } from '../ports.ts'
import { writeContact } from '../record/contact-fields.ts'
import { isLabel, RECORD_FIELDS, type RecordField } from '../record/fields.ts'
import { objectPieces, parseInner, piecesText } from '../record/pieces.ts'
import { isPlain } from '../record/record.ts'
import { takeNote } from './note.ts'
import { saveDrop } from './pending.ts'

const OLD_INVITES = 'zelna_invites'
const OLD_REVOKED = 'zelna_qrevoke'
const OLD_PLACES = [OLD_INVITES, OLD_REVOKED, 'zelna_qlabels', 'zelna_qpow'] as const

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

/** The same, one part after the other. */
export const innerSteps = (): (() => unknown)[] => [
  ...Object.entries(state.contacts).map(([peer, c]) => () => writeContact(peer, c, peer === state._relockSel)),
  ...fields.map(([, field]) => () => field.json()),
]

/** Replaces the state by a stored one. An error leaves the old state as it was. */
export const loadInner = (text: InnerText): void => readInner(text)()

/** Decodes and checks everything first, and gives what then puts it into memory. */
export function readInner(text: InnerText): () => void {
  const inner = parseInner(text)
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
  saveDrop()

  try {
    ports.loadSelfHeal(inner)
  } catch (error) {
    console.error('Zelna: after loading the record:', messageOf(error))
  }
  takeNote()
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

let folded = false

/**
 * Invites, and the labels of those that were taken back, once lay open beside the record. They move in, and their old places
 * are emptied once a record that holds them is safe.
 */
function foldOldInvites(): void {
  folded = OLD_PLACES.some((key) => device.get(key) !== null)
  const known = new Set(state.invites.map((invite) => invite.label))
  state.invites.push(...listIn(OLD_INVITES).filter((invite): invite is InviteRecord => isPlain(invite) && !known.has(invite['label'] as number)))
  state.revoked = [...new Set([...state.revoked, ...listIn(OLD_REVOKED).filter(isLabel)])]
  // What was taken back stays so, whichever of the two places knew of it last.
  state.invites = state.invites.filter(({ label }) => !state.revoked.includes(label))
}

function listIn(key: ValueName): unknown[] {
  try {
    const stored: unknown = JSON.parse(device.get(key) ?? '')
    return Array.isArray(stored) ? stored : []
  } catch {
    return []
  }
}

/** A record holding the current state is on the disk. */
export function forgetOldInvites(): void {
  if (!folded) return
  folded = false
  for (const key of OLD_PLACES) device.remove(key)
}
