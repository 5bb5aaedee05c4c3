/**
 * An account lives on one device at a time: two that seal with the same ratchets would use a key twice. So this device stops
 * in the very step in which it copies itself, and shows the copy only once the disk knows that it stopped.
 */
import { enc, gConcat } from '../../base/bytes.ts'
import { forgetOwnerSync } from '../../channels/index.ts'
import { sha256 } from '../../core/index.ts'
import { lockBusy } from '../../lock/index.ts'
import { flushOutboxSoon } from '../../messaging/index.ts'
import { republish } from '../../net/index.ts'
import { MAX_PAYLOAD } from '../../optical/index.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import { save, saveAhead, setMigrated, workEnded } from '../../vault/index.ts'
import { exportInner } from '../account/inner.ts'
import { recordPutBack } from '../account/put-back.ts'
import { sealBundleWithPassword } from '../account/seal.ts'
import { packAccount } from './payload.ts'

/**
 * The account with its live sessions, sealed and packed; this device is retired when it returns. Otherwise nothing left, and this
 * device goes on: it could not be done, or codes cannot carry that much.
 */
export async function moveOut(pw: string, most = MAX_PAYLOAD): Promise<Uint8Array | 'tooLarge' | undefined> {
  lockBusy('move', true)
  run._adopting = true
  let ahead = false
  try {
    // What a relay is just handing over would be in neither device.
    if (!(await workEnded())) return undefined
    const bundle = await sealBundleWithPassword(pw, true, () => {
      const inner = exportInner(true)
      setMigrated(true)
      return inner
    })
    const payload = await packAccount(bundle)
    if (payload.length > most) return 'tooLarge'
    ahead = await saveAhead('retired')
    return ahead ? payload : undefined
  } finally {
    // Nobody saw the copy: the ratchets are this device's alone.
    if (!ahead && state.migrated) {
      setMigrated(false)
      save('not-retired')
    }
    run._adopting = false
    lockBusy('move', false)
  }
}

/** Only after the person said that the other device is not in use. Its sessions went on there: all begin anew. */
export async function reactivateSource(): Promise<void> {
  setMigrated(false)
  forgetOwnerSync()
  recordPutBack()
  save('reactivated')
  await republish()
  flushOutboxSoon()
}

/** 18 letters, the same on every device. */
const transferSasLabel = 'zelna/transfer-sas'

/** Six digits of the identity that is on its way. They say which account it is, and keep nothing secret. */
export function transferSas(signBytes: Uint8Array): string {
  const [a, b, c] = sha256(gConcat(enc(transferSasLabel), signBytes)) as unknown as [number, number, number]
  return String(((a << 16) | (b << 8) | c) % 1_000_000).padStart(6, '0')
}
