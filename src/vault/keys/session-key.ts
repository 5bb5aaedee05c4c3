/**
 * Password-less entry, off by default: the live key of a password vault is kept on this device, wrapped under a key that
 * the browser never gives out, so that a reload opens the vault without asking. Every lock removes it.
 */
import { enc, hex, unhex, wipeBytes } from '../../base/bytes.ts'
import { device, tabStore } from '../../base/device.ts'
import { idbRun } from '../../base/indexed.ts'
import { withTimeout } from '../../base/time.ts'
import { hasVault, openInner } from '../record/record.ts'
import { keys } from '../secrets.ts'
import type { InnerText, StoredRecord } from '../types.ts'
import { KV_NAME, KV_STORE } from './device-secret.ts'
import { noteBinding } from './key-store.ts'

const SESS_KEY = 'zelna_sesskey'
const REMEMBER = 'zelna_remember'
const WRAPPING_KEY = 'sesskek'
const KEK_WAIT_MS = 4000
/** Binds the version marker, which lies outside the ciphertext: a marker turned back to 1 no longer opens. */
const sessAadV2 = (): Uint8Array => enc('zelna/sesskey/v2')

interface Envelope {
  v: 1 | 2
  iv: string
  ct: string
}

let wrappingKey: CryptoKey | undefined
/** Raised by every clear: a wrap begun before it drops its result. */
let generation = 0

export const rememberCfg = (): boolean => device.isOn(REMEMBER)
export function setRememberCfg(on: boolean): void {
  if (on) {
    device.set(REMEMBER, '1')
  } else {
    device.remove(REMEMBER)
    sessKeyClear()
  }
}

export function sessKeyClear(): void {
  generation++
  wrappingKey = undefined
  device.remove(SESS_KEY)
  tabStore.remove(SESS_KEY)
}

/** The wrapping key, made on first use; undefined when the store gives no answer. */
async function sessKek(): Promise<CryptoKey | undefined> {
  if (wrappingKey) return wrappingKey
  try {
    // Made before the transaction opens: it would not wait for that, and commit without it.
    const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    const found = await withTimeout(idbRun<CryptoKey>(KV_NAME, KV_STORE, 'readwrite', (store, give) => {
      const request = store.get(WRAPPING_KEY)
      request.onsuccess = () => {
        if (request.result) return give(request.result)
        store.put(fresh, WRAPPING_KEY)
        give(fresh)
      }
    }), KEK_WAIT_MS)
    return (wrappingKey = found.ok ? found.value : undefined)
  } catch {
    return undefined
  }
}

/** Starts to wrap the live key. `rekey`: it has just changed, and the old envelope must not outlive the old key. */
export function sessKeyWrite(opts: { rekey?: boolean } = {}): void {
  const key = keys.vaultKey
  if (!key || !rememberCfg() || !hasVault()) return
  if (opts.rekey) sessKeyClear()
  const begun = generation
  const wanted = (): boolean => begun === generation && rememberCfg()
  void (async () => {
    const kek = await sessKek()
    if (!kek || !wanted() || key !== keys.vaultKey) return
    const iv = crypto.getRandomValues(new Uint8Array(12))
    const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv, additionalData: sessAadV2() as BufferSource }, kek, key as BufferSource)
    if (!wanted()) return
    device.set(SESS_KEY, JSON.stringify({ v: 2, iv: hex(iv), ct: hex(new Uint8Array(sealed)) } satisfies Envelope))
  })().catch(() => {
    // What was stored before stays; at worst the password is asked once more.
  })
}

async function sessKeyReadWrapped(): Promise<Uint8Array | null> {
  const stored = device.get(SESS_KEY)
  if (!stored) return null
  if (!stored.startsWith('{')) {
    // A retired form that held the key in the clear.
    sessKeyClear()
    return null
  }
  try {
    const { v, iv, ct } = JSON.parse(stored) as Envelope
    if ((v !== 1 && v !== 2) || typeof iv !== 'string' || typeof ct !== 'string') return null
    const kek = await sessKek()
    if (!kek) return null
    const way = { name: 'AES-GCM', iv: unhex(iv) as BufferSource, ...(v === 2 ? { additionalData: sessAadV2() as BufferSource } : {}) }
    const key = new Uint8Array(await crypto.subtle.decrypt(way, kek, unhex(ct) as BufferSource))
    return key.length === 32 ? key : null
  } catch {
    return null
  }
}

/** Opens a password record with the remembered key and makes that the live one; null: ask for the password. */
export async function trySessUnlockWrapped(record: StoredRecord): Promise<InnerText | null> {
  if (!rememberCfg()) return null
  const key = await sessKeyReadWrapped()
  if (!key) return null
  try {
    const inner = openInner(record, key)
    noteBinding(key, record.kdf?.ks)
    Object.assign(keys, { vaultKey: key, vaultSaltHex: record.salt ?? null, vaultKdfLegacy: !record.kdf })
    // A fresh initialisation vector with every start.
    sessKeyWrite()
    return inner
  } catch {
    wipeBytes(key)
    sessKeyClear()
    return null
  }
}
