/** The two steps between a message that shows a file and its upload. Contacts and groups take the same. */
import type { Message } from '../../state/types.ts'
import { activeDownloads, BLOB_CHUNK, deleteOnceSaved, idbDelFile, newIdFor, posterKey, putSealed } from '../../store/index.ts'
import { saveAhead } from '../../vault/index.ts'
import { addRecord, recordOf, repaint } from '../records.ts'
import { engine } from '../thread.ts'
import type { OutRecord, PreparedFile } from '../types.ts'
import { shownFile } from './described.ts'
import { busy, dropRecord } from './marks.ts'

export interface Copy {
  lid: string
  chunks: number
  hash: Uint8Array
}

/**
 * The sealed copy from which everything else reads; the message names it afterwards. `err`: nothing is left of it. `isThere`
 * tells whether somebody still wants it.
 */
export async function keepCopy(m: Message, file: PreparedFile, isThere: () => boolean): Promise<Copy | { err: string }> {
  const lid = newIdFor(shownFile(file))
  activeDownloads.set(lid, Math.ceil(file.bytes.size / BLOB_CHUNK))
  const copy = await engine.keepFile(file.bytes, lid, file.mime).catch(() => ({ err: 'store' }))
  if ('err' in copy || !isThere()) {
    await idbDelFile(lid)
    return 'err' in copy ? copy : { err: 'gone' }
  }
  // Before the message names the file: whoever looks for its picture then finds it.
  if (file.poster) await putSealed(posterKey(lid), file.poster)
  const earlier = m.file!.id
  m.file!.id = lid
  if (copy.chunks) m.file!.chunks = copy.chunks
  else delete m.file!.chunks
  activeDownloads.delete(lid)
  if (earlier) void deleteOnceSaved(earlier, 'f2')
  return { lid, ...copy }
}

/** New keys, and the record by which the upload goes on from now. False: the keys could not be stored, and nothing leaves. */
export async function startUpload(
  k: string, m: Message, copy: Copy, isThere: () => boolean, rest: Pick<OutRecord, 't0' | 'sz' | 'meta'> & Partial<OutRecord>,
): Promise<boolean> {
  // What an earlier attempt laid leaves the relays.
  const earlier = recordOf(m.id)
  if (earlier) await dropRecord(earlier, true)
  const made = await engine.newSend(rest.sz, copy.hash).catch(() => null)
  if (!made || !isThere()) return false
  // Nothing leaves before the record that knows of it is on the disk.
  busy.add(made.fid)
  addRecord(made, { id: m.id, k, lid: copy.lid, lc: copy.chunks, ...rest })
  repaint(m)
  await saveAhead('f2-tx')
  busy.delete(made.fid)
  return true
}
