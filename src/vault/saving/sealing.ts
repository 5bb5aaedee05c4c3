/**
 * The record under its key. A small one is text: other tabs and the next start read it at once. A large one is sealed by another
 * thread, unless the page may go, and what no key-value store takes stays bytes.
 */
import { roomFor, type Piece } from '../../base/pieces.ts'
import { now, since, sleep } from '../../base/time.ts'
import { run } from '../../state/run.ts'
import { sealElsewhere } from '../keys/worker.ts'
import { recordHead, recordText, sealRecord, withText } from '../record/record.ts'
import { keys } from '../secrets.ts'
import { outgrowsWeb, vaultMoved } from './copies.ts'
import { textOf, type RecordData } from './file.ts'
import { tickets } from './tickets.ts'

/** Of inner state. Sealing more takes long enough to be felt by whoever types. */
const LARGE = 500_000
/**
 * A thread that failed is spared for a while, longer each time: its answer may only have come late because the device was busy
 * or slept, and meanwhile whoever types waits for every save.
 */
const SPARED_FIRST_MS = 20_000
const SPARED_MOST_MS = 600_000
let spared = { from: 0, ms: 0 }

/** `atOnce`: the page may go, and nothing can wait for another thread. */
export function sealed(inner: readonly Piece[], asHex: boolean, atOnce: boolean): RecordData | (() => Promise<RecordData>) {
  if (atOnce || roomFor(inner) < LARGE) {
    const record = sealRecord(inner, asHex)
    // As text it would only cost the next start time: nobody but the file of a shell takes so long a one.
    return outgrowsWeb(record) && !tickets.file.alone ? record : recordText(withText(record))
  }
  const key = keys.vaultKey!
  const head = recordHead(asHex)
  return async () => {
    // Whoever marked the change goes on first: handing megabytes to the thread is a task of its own.
    await sleep(0)
    const bytes = await sealedElsewhere(key, inner)
    // With another key in force a newer record follows, and a lock wipes this one.
    if (!bytes && (keys.vaultKey !== key || run.locking)) throw new Error('no-vault-key')
    const record = { ...head, sealed: bytes ?? sealRecord(inner, asHex).sealed }
    // Another tab may have wiped the account meanwhile.
    if (run._wiped || vaultMoved()) throw new Error('vault-conflict')
    return tickets.file.alone ? textOf(record) : record
  }
}

async function sealedElsewhere(key: Uint8Array, inner: readonly Piece[]): Promise<Blob | undefined> {
  // Wiped while the record waited for its turn.
  if (key.every((byte) => byte === 0) || since(spared.from) < spared.ms) return undefined
  try {
    const bytes = await sealElsewhere(key, inner)
    spared.ms = 0
    return bytes
  } catch {
    spared = { from: now(), ms: Math.min(Math.max(spared.ms * 2, SPARED_FIRST_MS), SPARED_MOST_MS) }
    return undefined
  }
}
