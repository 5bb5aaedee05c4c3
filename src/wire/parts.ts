/** Fields that many layouts share. */
import { bytes, fixed, WireError, type Field } from './codec.ts'

export const id = fixed(16)
export const key = fixed(32)
/** In requests a signature is a byte string, so its length stands in front. */
export const signature = bytes(64, 64)

/** SHA-256 over its arguments in a row, handed in: this folder knows layouts and no cryptography. */
export type Hash = (...parts: Uint8Array[]) => Uint8Array

/** Slots of one poll: every poll of every client has as many, whatever waits. */
export const FETCH_SLOTS = 18

/** One mailbox of a fetch: its id, the key the id was made from, and a signature by it over `fetchStatement`. */
export const FETCH_ENTRY_SIZE = 113
const SIGNATURE_AT = 49

export interface FetchEntry {
  id: Uint8Array
  key: Uint8Array
  signature: Uint8Array
}

/** The entries of a fetch stay one string of bytes: a relay reads tens of thousands a second and knows most of them. */
export function fetchEntries(most: number): Field<Uint8Array> {
  return {
    least: 1,
    write(to, entries) {
      const length = entries.length / FETCH_ENTRY_SIZE
      if (!Number.isInteger(length) || length > most) throw new RangeError(`not up to ${most} whole entries`)
      to.varint(length)
      to.raw(entries)
    },
    read(from) {
      const length = from.varint()
      if (length > most) throw new WireError('too many entries')
      const entries = from.take(length * FETCH_ENTRY_SIZE)
      for (let at = SIGNATURE_AT - 1; at < entries.length; at += FETCH_ENTRY_SIZE) {
        if (entries[at] !== 64) throw new WireError('entry without a signature')
      }
      return entries
    },
  }
}

export function writeFetchEntry({ id, key, signature }: FetchEntry): Uint8Array {
  const entry = new Uint8Array(FETCH_ENTRY_SIZE)
  entry.set(id)
  entry.set(key, 16)
  entry[SIGNATURE_AT - 1] = signature.length
  entry.set(signature, SIGNATURE_AT)
  return entry
}

export function readFetchEntry(entries: Uint8Array, index: number): FetchEntry {
  const entry = entries.subarray(index * FETCH_ENTRY_SIZE, (index + 1) * FETCH_ENTRY_SIZE)
  return { id: entry.subarray(0, 16), key: entry.subarray(16, 48), signature: entry.subarray(SIGNATURE_AT) }
}
