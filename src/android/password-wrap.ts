/**
 * The shell keeps a sealed store of its own, which must open only for whoever knows the password. What it gets for that is
 * made of the live vault key: neither the password nor that key crosses over. It follows every change of the key, so that an
 * old password dies with it.
 */
import { b64enc } from '../base/base64.ts'
import { enc, gConcat, wipeBytes } from '../base/bytes.ts'
import { shell, shellOffers } from '../base/shell.ts'
import { withTimeout } from '../base/time.ts'
import { keys, ksOf } from '../vault/index.ts'

const SETTLE_MS = 2000

const offered = (): boolean => shellOffers('ZelnaYgg.unlockNative')
const ask = (operation: string, kek?: string): Promise<unknown> => shell()!.call(`ZelnaYgg.${operation}`, kek ? { kek } : {})

export async function derivePwKek(vaultKey: Uint8Array): Promise<string> {
  // In this very turn: its owner may wipe the key right after.
  const input = gConcat(enc('Zelna-DEK-Wrap-v1'), vaultKey)
  try {
    return b64enc(new Uint8Array(await crypto.subtle.digest('SHA-256', input as BufferSource)))
  } finally {
    wipeBytes(input)
  }
}

/** Names what the store hangs on: another salt is another password, another binding another key of the same. */
const pwWrapTag = (): string => {
  const salt = keys.vaultSaltHex ?? ''
  const id = ksOf(keys.vaultKey)?.id
  return salt && id ? `${salt}:${id}` : salt
}

/** What the store hangs on once the work in hand is done; undefined after it failed, so that the next save tries again. */
export let meant: string | undefined = ''
let running: Promise<void> = Promise.resolve()
let unbound: Promise<string> | undefined

/** The key of a password before it is bound to the phone. A shell that was killed amid a binding still waits for it. */
export function noteUnbound(derived: Uint8Array): void {
  // An open account only tries a password, and leaves nothing of it behind.
  if (!offered() || keys.vaultSaltHex) return
  unbound = derivePwKek(derived)
  unbound.catch(() => {})
}

/** One after the other: the last key wins. */
function bring(tag: string, work: () => Promise<unknown>): void {
  meant = tag
  running = running.then(work).then(() => ask('storeReady')).then((ready) => {
    if (ready !== true) throw new Error('locked')
  }).catch(() => {
    if (meant === tag) meant = undefined
  })
}

/** After an unlock. */
export function feedNativeKek(): void {
  const key = keys.vaultKey
  if (!offered() || !key || !keys.vaultSaltHex) return
  const derived = derivePwKek(key)
  const before = unbound
  unbound = undefined
  bring(pwWrapTag(), async () => {
    const kek = await derived
    if ((await ask('unlockNative', kek)) !== true && before) await ask('unlockNative', await before)
    await ask('rewrapWithPassword', kek)
  })
}

/** After a record has landed: a new key takes the store along. */
export function nativePwWrapSync(): void {
  const tag = pwWrapTag()
  unbound = undefined
  if (!offered() || tag === meant || (tag && !keys.vaultKey)) return
  const derived = tag ? derivePwKek(keys.vaultKey!) : undefined
  bring(tag, async () => (derived ? ask('rewrapWithPassword', await derived) : ask('clearPasswordWrap')))
}

/** The account leaves this phone, and all that lies in the store. */
export async function wipeNative(): Promise<void> {
  if (shellOffers('ZelnaYgg.wipeNative')) await ask('wipeNative').catch(() => {})
}

/** Before the keys of this page go. */
export async function lockNative(): Promise<void> {
  if (!offered()) return
  await withTimeout(running, SETTLE_MS).catch(() => {})
  void ask('lockNative').catch(() => {})
}
