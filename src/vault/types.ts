/** The sealed record as it is stored, and what is known of it before it is opened. */

/** Parameters of a password's derivation: memory in KiB, passes, lanes; `ks` binds the key to a phone's key store. */
export interface KdfMarker {
  m: number
  t: number
  p: number
  ks?: { v: 1; id: string; kcv: string; lvl: string }
}

export interface StoredRecord {
  enc: 1
  /** The sealed inner state, base64 when `fmt` says so, else hex. A large one comes from the disk as bytes and never was text. */
  blob: string | Uint8Array
  fmt?: 'b64'
  /** What opens it: a password's key or the device secret. */
  mode?: 'pass' | 'dev'
  salt?: string
  kdf?: KdfMarker
}
/** A record whose inside is still in bytes, or only a handle of them. */
export interface SealedRecord<Inside = Uint8Array | Blob> extends Omit<StoredRecord, 'blob'> {
  sealed: Inside
}
/** The inner state: bytes as they were sealed, which load faster, or text from elsewhere. */
export type InnerText = string | Uint8Array
export type RecordHeader = Pick<StoredRecord, 'enc' | 'mode' | 'salt' | 'kdf'>

/** Which copy a start may load. An error never leads to the other copy nor to a new account. */
export type VaultPick =
  | {
      src: 'ls' | 'native'
      /** The record, or null when there is none: a first run. */
      raw: string | SealedRecord<Uint8Array> | null
      /** The web store's counter as seen now: what the next write expects to find. */
      ver: number | null
      /** Version of the durable copy, 0 without one, and the life of the account it belongs to. */
      fileVer: number
      lineage: string | null
      /** A wipe was cut short, or undone by a killed browser: `finishWipe` comes before anything else. */
      wiped?: boolean
      err?: undefined
    }
  | { err: 'io' | 'corrupt' | 'full' }
