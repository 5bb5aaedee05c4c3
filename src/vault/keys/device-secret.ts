/**
 * The device secret, 32 random bytes in a store apart from the record: without a password they are its key, so a copy of
 * the key-value store or of an export opens nothing. The same store mirrors the generation and wraps the remembered key.
 */
import { wipeBytes } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { idbDelete, idbGet, idbRun } from '../../base/indexed.ts'
import { giveUpAfter } from '../../base/time.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import { ports } from '../ports.ts'
import { amSecondary } from '../role.ts'
import { keys } from '../secrets.ts'
import { keyStore } from './key-store.ts'
import { dropBoundPictureCode } from './picture-code.ts'

export const KV_NAME = 'zelna-kv'
export const KV_STORE = 'kv'
const SECRET = 'devsecret'
const SET_ASIDE = 'devsecret.q.'
const KV_WAIT_MS = 1500
const SECRET_WAIT_MS = 4000

const isSecret = (value: unknown): value is Uint8Array => value instanceof Uint8Array && value.length === 32
const freshSecret = (): Uint8Array => crypto.getRandomValues(new Uint8Array(32))
const bounded = <T>(work: Promise<T>, ms: number): Promise<T | undefined> => new Promise((resolve) => {
  const callOff = giveUpAfter(ms, () => resolve(undefined))
  void work.catch(() => undefined).then(resolve).finally(callOff)
})

/** One entry read ("get") or stored. Nothing, for a read, also means that the store gave no answer: never conclude absence. */
export async function idbKv(op: 'get', key: string): Promise<unknown>
export async function idbKv(op: 'put', key: string, value: unknown): Promise<true | undefined>
export async function idbKv(op: 'get' | 'put', key: string, value?: unknown): Promise<unknown> {
  if (op === 'get') {
    const found = await bounded(idbGet(KV_NAME, KV_STORE, key), KV_WAIT_MS)
    return found?.ok ? found.value : undefined
  }
  const stored = await bounded(idbRun(KV_NAME, KV_STORE, 'readwrite', (store) => void store.put(value, key)), KV_WAIT_MS)
  return stored?.ok ? true : undefined
}

/**
 * Read or made in one transaction: two first tabs get the same one. There is no second try beside a slow first, which
 * could make another secret while the record is sealed under the one that lost.
 */
export async function idbDeviceSecret(): Promise<Uint8Array | null> {
  const found = await bounded(idbRun<Uint8Array>(KV_NAME, KV_STORE, 'readwrite', (store, give) => {
    const request = store.get(SECRET)
    request.onsuccess = () => {
      if (isSecret(request.result)) return give(request.result)
      const secret = freshSecret()
      store.put(secret, SECRET)
      give(secret)
    }
  }, { strict: true }), SECRET_WAIT_MS)
  return (found?.ok && found.value) || null
}

/**
 * For a page whose account is still locked: another tab may have replaced the secret since this one read it, and with it whatever
 * it seals, first of all the call for help.
 */
export async function rereadDeviceSecret(): Promise<void> {
  // A phone has one page, and a place of its own for it.
  const stored = keyStore.keep ? undefined : await idbKv('get', SECRET)
  if (!isSecret(stored)) return
  if (keys.vaultKey === keys.deviceSecret) keys.vaultKey = stored
  keys.deviceSecret = stored
}

export interface DeviceStore {
  /** False: the store gave no answer, and nothing below says anything. */
  ok: boolean
  v: Uint8Array | null
  /** Secrets of accounts that were set aside, by their time stamp. */
  q: [stamp: string, secret: Uint8Array][]
  keys: string[]
  vgen: number | null
}

export async function idbDevRead(): Promise<DeviceStore> {
  const read = await bounded(idbRun<[string, unknown][]>(KV_NAME, KV_STORE, 'readonly', (store, give) => {
    const names = store.getAllKeys()
    const values = store.getAll()
    values.onsuccess = () => give(names.result.map((name, at) => [String(name), values.result[at]]))
  }), SECRET_WAIT_MS)
  if (!read?.ok || !read.value) return { ok: false, v: null, q: [], keys: [], vgen: null }
  const held = new Map(read.value)
  const secret = held.get(SECRET)
  const generation = held.get('vgen')
  return {
    ok: true,
    v: isSecret(secret) ? secret : null,
    q: read.value.flatMap(([name, value]) => (name.startsWith(SET_ASIDE) && isSecret(value) ? [[name.slice(SET_ASIDE.length), value]] : [])),
    keys: [...held.keys()],
    vgen: typeof generation === 'number' ? generation : null,
  }
}

async function idbDevDel(names: readonly string[]): Promise<boolean> {
  const gone = await idbRun(KV_NAME, KV_STORE, 'readwrite', (store) => names.forEach((name) => store.delete(name)))
  return gone.ok
}

/** Takes the bytes off the disk where nothing else lives in the store: a deleted entry alone stays in its files. */
export async function idbDevPurge(names: readonly string[]): Promise<boolean> {
  const { ok, keys: present, vgen } = await idbDevRead()
  if (ok && present.every((name) => name === 'vgen' || names.includes(name)) && (await idbDelete(KV_NAME))) {
    if (vgen !== null) await idbKv('put', 'vgen', Math.max(vgen, state._vgenMirAt))
    return true
  }
  return idbDevDel(names)
}

const keepHere = async (secret: Uint8Array): Promise<boolean> =>
  (await idbRun(KV_NAME, KV_STORE, 'readwrite', (store) => void store.put(secret, SECRET), { strict: true })).ok

/**
 * For a write that may outlast a lock, which clears the secret in memory: zeros in its place would shut the account for ever.
 * `keep` stores it again, after the browser threw its store away under a running page; true also where there is none to keep.
 */
export function holdDeviceSecret(): { keep(): Promise<boolean>; end(): void } {
  const secret = keys.deviceSecret?.some(Boolean) ? keys.deviceSecret.slice() : undefined
  return {
    keep: async () => !keys.deviceSecret || (!!secret && !run._wiped && (keyStore.keep ?? keepHere)(secret)),
    end: () => wipeBytes(secret),
  }
}

/**
 * Replaces the device secret after the record moved to another key, so that old copies which it still opens are dead.
 * `sos` is the alert record as loaded before that move, or null to let it go; it is never left out.
 */
export async function rotateDeviceSecret(sos: unknown): Promise<boolean> {
  if (sos === undefined) throw new TypeError('rotateDeviceSecret: load the alert record before the key changes and hand it in')
  if (amSecondary()) return false
  // First of all, since everything after it may fail: the address half opens only under the vault key that sealed it.
  if (sos) ports.sosReseal(sos, 'after the key change')
  if (!keys.deviceSecret || !keys.vaultSaltHex) return false

  const secret = freshSecret()
  if (sos) {
    // Who is killed while the secrets change places has no call for help otherwise, and hears it from nobody.
    ports.sosReseal(sos, 'for the new device secret', secret)
    await bounded(device.kept(), KV_WAIT_MS)
  }
  if (!(await (keyStore.keep ?? keepHere)(secret))) return false

  const old = keys.deviceSecret
  keys.deviceSecret = secret
  if (sos) ports.sosReseal(sos, 'under the new device secret')
  dropBoundPictureCode()
  if (old !== keys.vaultKey) wipeBytes(old)
  return true
}
