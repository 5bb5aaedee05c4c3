/** Address texts: made, read, and turned into their one canonical form. */
import type { CoreResult } from './objects.ts'

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export type ContactKind = 'ident' | 'contact' | 'xcontact'
export type AddressKind = ContactKind | 'channel' | 'locator'
export type CardError = '' | 'damaged' | 'newer' | 'notaddr' | 'toolong' | 'notcontact'

export interface CardInfo extends CoreResult {
  readonly has_sign: boolean
  readonly sign: Uint8Array
  readonly address: string
  readonly canon: string
  readonly kind: ContactKind | ''
  readonly has_queue: boolean
  readonly queue_id: Uint8Array
  readonly write_token: Uint8Array
  readonly require_pow: boolean
  readonly has_bundle: boolean
  readonly bundle: Uint8Array
  readonly legacy: boolean
  readonly err: CardError
}

export function addr_kind(_text: string): AddressKind | '' {
  return unbuilt()
}
export function addr_canon(_text: string): string {
  return unbuilt()
}
export function addr_canon_contact(_text: string): string {
  return unbuilt()
}
export function card_decode(_text: string): CardInfo {
  return unbuilt()
}
export function address_to_account(_text: string): Uint8Array {
  return unbuilt()
}
export function account_address(_account: Uint8Array): string {
  return unbuilt()
}
export function account_key_to_address(_key: Uint8Array): string {
  return unbuilt()
}
export function account_key_to_address_legacy(_key: Uint8Array): string {
  return unbuilt()
}
export function contact_card_encode(_key: Uint8Array, _queueId: Uint8Array, _writeToken: Uint8Array, _flags: number): string {
  return unbuilt()
}
export function queue_card(_account: Uint8Array, _label: bigint, _requirePow: boolean): string {
  return unbuilt()
}
export function queue_card_ext(_account: Uint8Array, _label: bigint, _requirePow: boolean): string {
  return unbuilt()
}
export function queue_id_for(_account: Uint8Array, _label: bigint): Uint8Array {
  return unbuilt()
}
export function queue_token_encode(_queueId: Uint8Array, _writeToken: Uint8Array, _flags: number): string {
  return unbuilt()
}
