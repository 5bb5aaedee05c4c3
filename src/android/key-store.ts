/**
 * The phone's key store. Keys made of passwords go through a key that never leaves the phone: every guess has to run on this
 * very device. Only what Argon2id gave crosses over, never the password.
 */
import { b64dec, b64enc } from '../base/base64.ts'
import { enc, wipeBytes } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { shell, shellOffers, type ShellError } from '../base/shell.ts'
import { withTimeout } from '../base/time.ts'
import type { SwitchName } from '../base/values.ts'
import { run } from '../state/run.ts'
import { ksErr, vaultInFlight, type KeyBinding, type KeyDomain, type KeyStore, type KeyStoreError } from '../vault/index.ts'
import { nativePwWrapSync, noteUnbound } from './password-wrap.ts'
import { setAside } from './set-aside.ts'

export type Answer = Record<string, unknown>

/** Fails with a `KeyStoreError`, whose code tells a failing key store from a wrong password. */
export async function ksCall(method: string, args: object = {}): Promise<Answer> {
  if (!shellOffers('ZelnaVault.ksMix')) throw ksErr('unavailable')
  try {
    return ((await shell()!.call(`ZelnaVault.${method}`, args)) ?? {}) as Answer
  } catch (error) {
    const { code, message } = error as ShellError
    throw Object.assign(ksErr(code === undefined ? 'busy' : String(code)), { detail: String(message).slice(0, 80) })
  }
}

export const codeOf = (error: unknown): string => (error as KeyStoreError).ks ?? 'busy'

/** Two switches: one of the build, one of this device. */
export const switchedOn = (flag: string, name: SwitchName): boolean =>
  (globalThis as unknown as Record<string, unknown>)[flag] !== false && device.isOn(name)

const ksOn = (): boolean => shellOffers('ZelnaVault.ksMix') && switchedOn('ZELNA_KS', 'zelna_ks')

/** Longer than any chip takes: whoever typed a password must not wait for ever. */
const MIX_MS = 20_000
const LABEL = 'zelna/vault-key/ks1'
const DOMAINS: Record<KeyDomain, string> = { vault: 'zelna-vault-ks-v1', panic: 'zelna-panic-ks-v1', emoji: 'zelna-emoji-ks-v1' }

async function bind(derived: Uint8Array, salt: Uint8Array, { id, kcv }: KeyBinding, domain: KeyDomain): Promise<Uint8Array> {
  if (domain === 'vault') noteUnbound(derived)
  const name = enc(DOMAINS[domain])
  const input = new Uint8Array(name.length + 1 + derived.length)
  input.set(name)
  input.set(derived, name.length + 1)
  let mixed: Uint8Array | undefined
  try {
    const asked = ksCall('ksMix', { id, kcv, input: b64enc(input) })
    const { out } = await withTimeout(asked, MIX_MS).catch((error: unknown) => Promise.reject(ksErr(codeOf(error))))
    mixed = bytesOf(out)
    if (!mixed) throw ksErr('busy')
    const key = await crypto.subtle.importKey('raw', mixed as BufferSource, 'HKDF', false, ['deriveBits'])
    const way = { name: 'HKDF', hash: 'SHA-256', salt: salt as BufferSource, info: enc(LABEL) as BufferSource }
    return new Uint8Array(await crypto.subtle.deriveBits(way, key, 256))
  } finally {
    wipeBytes(input)
    wipeBytes(mixed)
  }
}

/** 32 bytes, or nothing. */
export function bytesOf(text: unknown): Uint8Array | undefined {
  try {
    const bytes = b64dec(String(text))
    if (bytes.length === 32) return bytes
    wipeBytes(bytes)
  } catch {
    // Not even text of bytes.
  }
  return undefined
}

// ── The key that is reserved for the next binding ────────────────────────────────────────────────────────────────

const PENDING = 'zelna_ks_pending'

function reserved(): KeyBinding | undefined {
  try {
    const { id, kcv, lvl } = JSON.parse(device.get(PENDING) ?? '{}') as Partial<KeyBinding>
    return id && kcv ? { v: 1, id: String(id), kcv: String(kcv), lvl: String(lvl ?? '') } : undefined
  } catch {
    return undefined
  }
}

/** A binding that failed is tried again with the same key, so that none pile up in the phone. */
async function pending(): Promise<KeyBinding> {
  const before = reserved()
  if (before) {
    const { state } = await ksCall('ksProbe', { id: before.id, kcv: before.kcv }).catch((): Answer => ({}))
    if (state === 'ok') return before
  }
  const made = await create('vault')
  device.set(PENDING, JSON.stringify(made))
  return made
}

async function create(kind: 'vault' | 'panic'): Promise<KeyBinding> {
  if (!ksOn()) throw ksErr('unavailable')
  const { id, kcv, lvl } = await ksCall('ksCreate', { kind })
  return { v: 1, id: String(id), kcv: String(kcv), lvl: String(lvl ?? '') }
}

/** Also those that accounts set aside still need. */
function keepPanic(id: string | undefined): void {
  const keep = [id, ...setAside().map(({ side }) => /"id":"([^"]+)"/.exec(side['zelna_panic'] ?? '')?.[1])].filter((one) => !!one)
  void ksCall('ksDrop', { kind: 'panic', keep }).catch(() => {}) // The next verifier tries again.
}

export const phoneKeys: KeyStore = { on: ksOn, bind, create, keepPanic, pending }

// ── Keys that nothing needs any more ─────────────────────────────────────────────────────────────────────────────

let swept = false
/** Before accounts on the disk change places behind this page. */
export const stopSweeping = (): void => void (swept = true)

/** The keys under which the records on the disk lie, the present one first. */
export let sealedBy: readonly string[] = []

/** `names`: which keys seal what now lies on the disk. */
export function recordLanded(names: readonly string[]): void {
  nativePwWrapSync()
  const used = sealedBy = names.map((name) => name.split(':')[1] ?? '')
  if (used[0] && used[0] === reserved()?.id) device.remove(PENDING)
  if (swept) return
  swept = true
  setTimeout(async () => {
    if (run.locking || vaultInFlight()) {
      swept = false
      return
    }
    const keep = [...used, reserved()?.id, ...setAside().map((aside) => aside.id)].filter((id) => !!id)
    await ksCall('ksDrop', { kind: 'vault', keep }).catch(() => (swept = false))
  }, 0)
}
