/**
 * A phone's key store, as far as keys made of passwords are bound to it: what opens such a record is computed inside the
 * phone, so a copy of the record is useless elsewhere. A browser has none, and nothing here is ever bound.
 */
import type { KdfMarker } from '../types.ts'

export type KeyBinding = NonNullable<KdfMarker['ks']>
/** Each gives another key for the same password. */
export type KeyDomain = 'vault' | 'panic' | 'emoji'

export interface KeyStoreError extends Error {
  /** The key store's own code: never a wrong password. */
  ks: string
  detail?: string
}
export const ksErr = (code: string): KeyStoreError => Object.assign(new Error('ks-' + code), { ks: code })

export interface KeyStore {
  /** New keys are bound. Off, what is bound still opens. */
  on(): boolean
  /** Fails with a `KeyStoreError`; `derived` stays its owner's. */
  bind(derived: Uint8Array, salt: Uint8Array, binding: KeyBinding, domain: KeyDomain): Promise<Uint8Array>
  /** A new one; fails where nothing is to be bound. */
  create(kind: 'vault' | 'panic'): Promise<KeyBinding>
  /** Gives up the keys of verifiers that are gone. */
  keepPanic(id: string | undefined): void
  /** The one reserved for the next record that is bound. */
  pending(): Promise<KeyBinding>
  /** Keeps a new device secret in the place of the old one; true once it is safe. Without this it lies in the page's store. */
  keep?(secret: Uint8Array): Promise<boolean>
  /** Where the device secret lies now, for the diagnosis. */
  label?(): string
}
const absent: KeyStore = {
  on: () => false,
  bind: () => Promise.reject(ksErr('unavailable')),
  create: () => Promise.reject(ksErr('unavailable')),
  keepPanic() {},
  pending: () => Promise.reject(ksErr('unavailable')),
}
export let keyStore = absent
export function plugKeyStore(real: KeyStore): void {
  keyStore = real
}

export const hasKeyStore = (): boolean => keyStore !== absent

/** To what a key in memory is bound; null for one that is surely not. */
const bindings = new WeakMap<Uint8Array, KeyBinding | null>()

export function noteBinding(key: Uint8Array, binding: KeyBinding | null | undefined): Uint8Array {
  bindings.set(key, binding ?? null)
  return key
}
export const ksOf = (key: Uint8Array | null): KeyBinding | undefined => (key && bindings.get(key)) || undefined
/** A key of unknown origin must not seal over a bound record: nobody could tell afterwards what opens it. */
export const originKnown = (key: Uint8Array): boolean => bindings.has(key)
