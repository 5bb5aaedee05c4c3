/** Addresses of people, under the names of the contract. Whatever is shown, copied or stored is in its canonical form. */
import { exactly, gConcat, NOTHING } from '../base/bytes.ts'
import { decodeBundle, encodeBundle } from '../wire/index.ts'
import { Account, queueOf, type Queue } from './accounts.ts'
import {
  readAddress, writeAddress, writeLegacy, type Address, type AddressError, type AddressKind, type ContactKind,
} from './address-text.ts'
import { started } from './binding.ts'
import { ownBase } from './bundles.ts'
import { result, type CoreResult } from './objects.ts'

export type { AddressKind, ContactKind } from './address-text.ts'
/**
 * The empty text means no error. A channel or locator reads well but names no person, which gives
 * notcontact.
 */
export type CardError = AddressError | 'notcontact' | ''

export interface CardInfo extends CoreResult {
  /** The text is an address of a person; only then do the other fields mean anything. */
  readonly has_sign: boolean
  /**
   * The 32-byte identity key, as a copy.
   */
  readonly sign: Uint8Array
  /** The canonical address of the identity alone. */
  readonly address: string
  /**
   * The whole address in the current form. It keeps its kind, so an extended address keeps its
   * bundle here.
   */
  readonly canon: string
  readonly kind: ContactKind | ''
  readonly has_queue: boolean
  readonly queue_id: Uint8Array
  readonly write_token: Uint8Array
  /**
   * Bit 0 of the flags byte, the last of the 33 queue bytes.
   */
  readonly require_pow: boolean
  readonly has_bundle: boolean
  readonly bundle: Uint8Array
  /**
   * Tells how the text was written; canon is in the current form either way.
   */
  readonly legacy: boolean
  readonly err: CardError
}

/**
 * Parts of an address body, partly views into it, so what goes out to callers is copied first.
 */
interface Card {
  identity: Uint8Array
  /** Queue id, write token and flags as they stand in the text. */
  queue: Uint8Array | undefined
  /**
   * Set for an extended address only.
   */
  bundle: Uint8Array | undefined
}

/** Nothing for a channel. */
function cardOf({ kind, body }: Address): Card | undefined {
  switch (kind) {
    case 'ident': return { identity: body, queue: undefined, bundle: undefined }
    case 'contact': return { identity: body.subarray(0, 32), queue: body.subarray(32), bundle: undefined }
    // The identity is not written out here but taken from the bundle behind the 33 queue bytes (16
    // + 16 + 1). Decoding can throw, so the body must come from readAddress, which has already
    // decoded it once.
    case 'xcontact': {
      const bundle = body.subarray(33)
      return { identity: decodeBundle(bundle).identity, queue: body.subarray(0, 33), bundle }
    }
    case 'channel':
    case 'locator': return undefined
    // A new kind without a case of its own fails to compile here.
    default: return kind satisfies never
  }
}

export function addr_kind(text: string): AddressKind | '' {
  started()
  const address = readAddress(text)
  return typeof address === 'string' ? '' : address.kind
}

/**
 * Reads either written form and writes the body again in the current one; the empty text stands
 * for any failure.
 */
export function addr_canon(text: string): string {
  started()
  const address = readAddress(text)
  return typeof address === 'string' ? '' : writeAddress(address.kind, address.body)
}

/** The form to pass on: an extended address loses its bundle, which would be out of date. */
export function addr_canon_contact(text: string): string {
  started()
  const address = readAddress(text)
  const card = typeof address === 'string' ? undefined : cardOf(address)
  if (!card) return ''
  // The 32 identity bytes and the 33 queue bytes make the 65 of a contact body. An identity
  // without a queue stays an identity.
  return card.queue ? writeAddress('contact', gConcat(card.identity, card.queue)) : writeAddress('ident', card.identity)
}

/**
 * Does not throw for an unreadable text but gives the reason in err, with the other fields empty
 * or false.
 */
export function card_decode(text: string): CardInfo {
  started()
  const address = readAddress(text)
  const card = typeof address === 'string' ? undefined : cardOf(address)
  // The first test is a failed read, the second a valid address of no person.
  if (typeof address === 'string' || !card) {
    return result<CardInfo>('CardInfo', {
      has_sign: false, sign: NOTHING, address: '', canon: '', kind: '', has_queue: false, queue_id: NOTHING,
      write_token: NOTHING, require_pow: false, has_bundle: false, bundle: NOTHING, legacy: false,
      err: typeof address === 'string' ? address : 'notcontact',
    })
  }
  const { identity, queue, bundle } = card
  return result<CardInfo>('CardInfo', {
    has_sign: true,
    sign: identity.slice(),
    address: writeAddress('ident', identity),
    canon: writeAddress(address.kind, address.body),
    kind: address.kind as ContactKind,
    has_queue: !!queue,
    queue_id: queue?.slice(0, 16) ?? NOTHING,
    write_token: queue?.slice(16, 32) ?? NOTHING,
    require_pow: !!queue && (queue[32]! & 1) === 1,
    has_bundle: !!bundle,
    bundle: bundle?.slice() ?? NOTHING,
    legacy: address.legacy,
    err: '',
  })
}

/**
 * Returns a copy of the identity key, and throws where card_decode would fill err.
 */
export function address_to_account(text: string): Uint8Array {
  const address = readAddress(text)
  const card = typeof address === 'string' ? undefined : cardOf(address)
  if (!card) throw new Error(`core: no address of a person (${typeof address === 'string' ? address : 'notcontact'})`)
  return card.identity.slice()
}

export const account_address = (account: Uint8Array): string => writeAddress('ident', new Account(account).identity)
/**
 * A key of another length throws here, before it can become a text that no reader accepts.
 */
export const account_key_to_address = (key: Uint8Array): string => writeAddress('ident', exactly(key, 32, 'identity key'))
/** Never shown or sent: colours and old names were made from it. */
export const account_key_to_address_legacy = (key: Uint8Array): string => writeLegacy('ident', exactly(key, 32, 'identity key'))

/**
 * The 33 bytes shared by contact, extended and legacy queue texts: id, token, flags. Only the low
 * eight bits of the flags survive, so 257 is written as 1.
 */
const queueBytes = (id: Uint8Array, token: Uint8Array, flags: number): Uint8Array =>
  gConcat(exactly(id, 16, 'queue id'), exactly(token, 16, 'write token'), Uint8Array.of(flags))

export function contact_card_encode(key: Uint8Array, queueId: Uint8Array, writeToken: Uint8Array, flags: number): string {
  return writeAddress('contact', gConcat(exactly(key, 32, 'identity key'), queueBytes(queueId, writeToken, flags)))
}

/**
 * Only half an address: it is read behind a legacy identity and "#" or "~", and refused alone.
 */
export const queue_token_encode = (queueId: Uint8Array, writeToken: Uint8Array, flags: number): string =>
  writeLegacy('queue', queueBytes(queueId, writeToken, flags))

/** The public half of an own queue. */
function ownQueue(account: Account, label: bigint): Omit<Queue, 'seed'> {
  const { seed, ...queue } = queueOf(account, label)
  // The seed is split off from what is returned, and its bytes are overwritten here instead of
  // waiting for garbage collection.
  seed.fill(0)
  return queue
}

/**
 * The same account and label give the same id and token each time, so a card can be made again
 * without being stored.
 */
export function queue_card(account: Uint8Array, label: bigint, requirePow: boolean): string {
  const own = new Account(account)
  const { id, token } = ownQueue(own, label)
  return contact_card_encode(own.identity, id, token, requirePow ? 1 : 0)
}

export function queue_card_ext(account: Uint8Array, label: bigint, requirePow: boolean): string {
  const own = new Account(account)
  const { id, token } = ownQueue(own, label)
  // The queue bytes come first because cardOf and the body check look for the bundle at offset 33.
  return writeAddress('xcontact', gConcat(queueBytes(id, token, requirePow ? 1 : 0), encodeBundle(ownBase(own))))
}

export const queue_id_for = (account: Uint8Array, label: bigint): Uint8Array => ownQueue(new Account(account), label).id
/** The same id under the name that the poll's bookkeeping uses. */
export const my_queue_id = queue_id_for
