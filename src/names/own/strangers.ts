/** Somebody wrote by way of an own name: they stand in the list as a stranger, who may be answered or ignored. */
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { hex } from '../../base/bytes.ts'
import { now } from '../../base/time.ts'
import { readCard } from '../../contacts/index.ts'
import { incoming } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { addMessage, linkParse } from '../../store/index.ts'
import { NS_INTRO_MAX } from '../gates.ts'

export interface StrangersWord {
  /** The address that signed it. */
  card: string
  signer: Uint8Array
  /** Unix seconds, as it was signed. */
  time: number
  text: string
  /** The own name: "@anna". */
  via: string
}

const MOST_TEXT = 1000
const MOST_NICK = 64
/** A text that begins with a control character is a command once somebody forwards it. */
const HIDDEN = /[\u0000-\u0009\u000b-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g

/** False for whoever is known, is ignored, repeats themselves, or is one too many. Does not save. */
export function nsIntroIn({ card: address, signer, time, text: written, via }: StrangersWord): boolean {
  const link = linkParse(address)
  const card = link?.ok && link.kind !== 'name' ? readCard(address) : null
  // Without a queue nobody could answer.
  if (!card?.q || card.key !== hex(signer) || card.key === hex(state.mySign ?? new Uint8Array(0)) || !(time > 0)) return false
  const { key, sign, q, canon, bundle } = card
  const text = written.replace(HIDDEN, '').trim().slice(0, MOST_TEXT)
  const known = state.contacts[key]
  if (known) {
    if (!known.unknown || known.blocked || !known.viaNick || state.sessions[key] || time < (known.introT ?? 0)) return false
    Object.assign(known, { q, card: canon, introT: time, ...(bundle ? { cardBundle: bundle } : {}) })
    if (!text || known.messages.some((message) => message.who === 'them' && message.text === text)) return true
  } else {
    const waiting = Object.values(state.contacts).filter((c) => c.unknown && c.viaNick && !c.blocked)
    if (waiting.length >= NS_INTRO_MAX) return false
    const nick = via.replace(/^@/, '').slice(0, MOST_NICK)
    const stranger: Contact = {
      sign, dh: null, name: '', lastSeen: now(), unread: 0, messages: [], unknown: true, q, card: canon, viaNick: nick, introT: time,
      ...(bundle ? { cardBundle: bundle } : {}),
    }
    state.contacts[key] = stranger
    addMessage(key, 'sys', t('ct.introVia', { nick }))
  }
  if (text) addMessage(key, 'them', text)
  incoming(key)
  markDirty('contacts', 'chat')
  return true
}
