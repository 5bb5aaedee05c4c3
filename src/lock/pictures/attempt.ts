/** Eight pictures at the unlock screen: what they open, and what a miss costs. */
import { enc, hex, unhex, wipeBytes } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { open_local, seal_local, sha256 } from '../../core/index.ts'
import {
  deriveEmojiKey, keys, keyStore, ksOf, noKeyWords, notTried, openInner, rekeyStaged, saveNow, vaultSettle, type InnerText, type NotTried,
  type StoredRecord,
} from '../../vault/index.ts'
import { takeKey } from '../open.ts'
import { emojiFailRec, emojiNoteFail, emojiNoteSuccess, emojiRec, emojiRecClear, emojiRecSave, emojiWait, type EmojiRecord } from './record.ts'

const SETTLE_MS = 5000

const emojiVerifier = (key: Uint8Array): string => hex(sha256(key, enc('Zelna/v1/EmojiVerify')))

/** The time it takes tells nothing of where they differ. */
function ctEqualHex(a: unknown, b: unknown): boolean {
  if (typeof a !== 'string' || typeof b !== 'string' || a.length !== b.length) return false
  let differ = 0
  for (let at = 0; at < a.length; at++) differ |= a.charCodeAt(at) ^ b.charCodeAt(at)
  return differ === 0
}

export type PictureAttempt =
  | { kind: 'open'; inner: InnerText }
  | { kind: 'wrong' }
  /** One miss too many: only the password leads on. */
  | { kind: 'closed' }
  /** The right pictures, for a key that the account no longer has. */
  | { kind: 'stale' }
  | NotTried

export async function tryPictures(picks: readonly string[], record: EmojiRecord, vault: StoredRecord): Promise<PictureAttempt> {
  // Another tab may have missed meanwhile: many open tabs are no way around the count.
  if (emojiFailRec().elocked) return { kind: 'closed' }
  if (emojiWait()) return { kind: 'wrong' }
  // Or its owner took the code back, since somebody had seen it.
  if (emojiRec()?.verifier !== record.verifier) return { kind: 'stale' }
  let key: Uint8Array | undefined
  let accountKey: Uint8Array | undefined
  try {
    key = await deriveEmojiKey(picks, unhex(record.salt), record.devBound, record.ks)
    // Before the sealed key is touched: a guess learns nothing but that it was wrong.
    if (!ctEqualHex(emojiVerifier(key), record.verifier)) return await missed()
    accountKey = open_local(key, unhex(record.wrapped))
    const inner = openInner(vault, accountKey)
    takeKey(accountKey, vault)
    return { kind: 'open', inner }
  } catch (error) {
    wipeBytes(accountKey)
    const trouble = notTried(error)
    if (trouble) return trouble
    if (!accountKey) return await missed()
    emojiRecClear()
    return { kind: 'stale' }
  } finally {
    wipeBytes(key)
  }
}

/** Nobody learns that it was wrong before the miss is on the disk: a killed browser would give it back. */
async function missed(): Promise<PictureAttempt> {
  const { elocked } = emojiNoteFail()
  await device.kept()
  return elocked ? { kind: 'closed' } : { kind: 'wrong' }
}

/** Null once it is set; else nothing was stored, and the text's key says why. `secrets` in the order of the taps. */
export async function emFinalize(pool: readonly string[], secrets: readonly string[]): Promise<string | null> {
  if (rekeyStaged()) {
    // It would kill the key that is sealed here.
    saveNow('emoji')
    await vaultSettle(SETTLE_MS).catch(() => {})
  }
  if (rekeyStaged() || !keys.vaultKey) return 'ks.busyShort'
  const salt = crypto.getRandomValues(new Uint8Array(16))
  const devBound = !!keys.deviceSecret
  const ks = keyStore.on() ? ksOf(keys.vaultKey) : undefined
  let key: Uint8Array | undefined
  try {
    key = await deriveEmojiKey(secrets, salt, devBound, ks)
    const stored = emojiRecSave({
      pool: pool.toSorted(), salt: hex(salt), verifier: emojiVerifier(key), wrapped: hex(seal_local(key, keys.vaultKey)), devBound, v: 2, ...(ks && { ks }),
    })
    if (!stored) return 'ks.busyShort'
  } catch (error) {
    return noKeyWords(error, 'ks.busyShort')
  } finally {
    wipeBytes(key)
  }
  emojiNoteSuccess()
  await device.kept()
  return null
}
