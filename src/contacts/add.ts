/** From a pasted address to a person in the list. Whatever is refused changes nothing. */
import { hex } from '../base/bytes.ts'
import { sxT } from '../base/faults.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { card_decode, feed_card_decode } from '../core/index.ts'
import { fcBackoffClear, pfDrop, queueReinit } from '../messaging/index.ts'
import { state } from '../state/state.ts'
import type { Contact, Hex, PeerKey, QueueRef } from '../state/types.ts'
import { addrErrText, linkParse, ownContact, short } from '../store/index.ts'
import { amSecondary, jot, strike } from '../vault/index.ts'
import { selectContact } from './select.ts'
import { followChannel, nameScreens } from './ports.ts'

/** The person behind an address, as far as the address tells. */
export interface Card {
  key: PeerKey
  sign: Uint8Array
  canon: string
  /** Of the identity alone. */
  address: string
  q: QueueRef | null
  /** An embedded key bundle: the first message then needs no look-up. */
  bundle: Hex | null
}

export function readCard(address: string): Card | null {
  const card = card_decode(address)
  try {
    if (!card.has_sign) return null
    const q = card.has_queue ? { id: hex(card.queue_id), token: hex(card.write_token), pow: card.require_pow } : null
    const { sign, canon, address, has_bundle } = card
    return { key: hex(sign), sign, canon, address, q, bundle: has_bundle ? hex(card.bundle) : null }
  } finally {
    card.free()
  }
}

/** What can be added, by its canonical address, or the reason why not. Null for an empty text. */
export type AddCandidate =
  | { kind: 'contact'; value: string; card: Card }
  | { kind: 'channel'; value: string; name: string }
  | { kind: 'name'; label: string; go(): void }
  /** `bare`: a sound address of somebody unknown, but without a place for a first message. */
  | { err: string; bare?: string }
  | null

export function detectAddCandidate(text: string): AddCandidate {
  if (!text.trim()) return null
  const link = linkParse(text)
  const way = link?.kind === 'name' && nameScreens.way(text)
  if (way) return { kind: 'name', ...way }
  const problem = addrErrText(link)
  if (!link || problem) return { err: problem ?? t('addr.invalid') }
  if (link.kind === 'locator') return { err: t('chan.errLocator') }
  if (link.kind === 'channel') return { kind: 'channel', value: link.canon, name: channelName(link.canon) }
  const card = readCard(link.canon)
  if (!card) return { err: t('addr.invalid') }
  if (card.key === state.myKey) return { err: t('addr.ownAddr') }
  // With somebody known a session may stand already.
  if (!card.q && !state.contacts[card.key]) return { err: t('add.needQueue'), bare: link.canon }
  return { kind: 'contact', value: link.canon, card }
}

function channelName(address: string): string {
  const card = feed_card_decode(address)
  const { name } = card
  card.free()
  return name || t('chan.title')
}

export interface Verdict {
  tone: 'good' | 'warn' | 'bad'
  text: string
  /** A part of the text, which a press puts into the field. */
  instead?: string
}

/** What the line below the field says while somebody types. */
export function addressVerdict(text: string): Verdict | null {
  const found = detectAddCandidate(text)
  if (!found) return null
  if ('kind' in found) {
    if (found.kind === 'name') return { tone: 'good', text: `→ ${found.label}` }
    if (found.kind === 'channel') return { tone: 'good', text: `✓ ${t('add.live.channel', { name: found.name })}` }
    const { q, bundle } = found.card
    const what = q ? `${t('add.live.ok')} · ${t(bundle ? 'add.type.ext' : 'add.type.queue')}` : t('add.live.known')
    return { tone: 'good', text: `✓ ${what} · ${short(found.value)}` }
  }
  if (found.bare) return { tone: 'warn', text: `⚠ ${t('add.live.noQueue')} · ${short(found.bare)}` }
  if (!isUnfinished(text)) return { tone: 'bad', text: `✗ ${found.err}` }
  const name = nameScreens.written(text)
  return name ? { tone: 'warn', text: name.text, instead: name.value } : { tone: 'warn', text: t('add.live.hint') }
}

/** A word, or the beginning of an address: too early for a refusal. */
function isUnfinished(text: string): boolean {
  const link = linkParse(text)
  if (!link?.ok) return !['damaged', 'newer', 'latinonly'].includes(link?.err ?? '')
  return link.kind === 'name' && link.zone === 'nick' && link.form === 'bare' && !text.trim().startsWith('@')
}

/** Whose code the camera read last, in person. A picture of a code may come from anybody and vouches for nobody. */
let scannedInPerson: PeerKey | undefined
export function noteScanned(address: string | undefined): void {
  scannedInPerson = address === undefined ? undefined : readCard(address)?.key
}

/** Adds the person and opens the chat. Null, or why not, in words for the person who asked. */
export function addContact(address: string, name: string): string | null {
  if (amSecondary()) return t('tab.readonly')
  const found = detectAddCandidate(address)
  if (!found || 'err' in found) return found?.err ?? t('addr.invalid')
  if (found.kind === 'channel') return followChannel(found.value)
  if (found.kind === 'name') return t('addr.invalid')
  const { key, sign, canon, q, bundle } = found.card
  const inPerson = scannedInPerson === key
  scannedInPerson = undefined
  // The peer may have registered meanwhile, or the card brings what was missing.
  fcBackoffClear()

  const known = state.contacts[key]
  if (known) update(key, known, found.card, name)
  const c: Contact = (state.contacts[key] ??= {
    sign, dh: null, name, lastSeen: 0, unread: 0, messages: [], q, cardBundle: bundle, card: canon,
  })
  delete c.unknown
  delete c.groupOnly
  delete c.blocked
  // Whoever was deleted or ignored a moment ago is there again, also if the page dies now.
  for (const kind of ['parted', 'parting', 'blocked']) strike(kind, key)
  if (name) jot('name', key, name)
  c.avOk = true
  if (inPerson) c.verified = c.verifiedManual = true
  shakeHands(key, c)
  selectContact(key)
  return null
}

function update(key: PeerKey, c: Contact, card: Card, name: string): void {
  const notice = c.blocked ? 'add.unblocked' : !c.unknown || c.messages.length ? 'add.updated' : null
  if (name) c.name = name
  else ownContact(c)
  if (card.bundle) c.cardBundle = card.bundle
  if (card.q) {
    const moved = c.q?.id !== card.q.id
    Object.assign(c, { q: card.q, card: card.canon })
    if (moved) {
      // It was made for the old queue, and its bytes cannot be sent elsewhere.
      pfDrop(key, state.pendingFirst[key])
      fcBackoffClear(key)
    }
  }
  if (notice) toast(t(notice))
}

/** A session without a text, so that presence and the first message find one. The delay hides what belongs to what. */
function shakeHands(key: PeerKey, c: Contact): void {
  if (state.sessions[key] || !c.q || c.bot || state.outbox.some((item) => item.key === key)) return
  queueReinit(key, { at: now() + sxT('hsDelay', 1000 + Math.random() * 2000), hs: 1 })
}
