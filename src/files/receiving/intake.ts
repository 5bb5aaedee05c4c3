/** A link arrives: a peer's word about a file, believed in nothing before it was checked, and shown as a message at once. */
import { dec, hex, HEX16, unhex } from '../../base/bytes.ts'
import { markDirty } from '../../base/screens.ts'
import { vidIsVideo } from '../../media/index.ts'
import { incoming, midDup, stampLifetime, takePlaceBefore } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, Message, PeerKey } from '../../state/types.ts'
import { addMessage, addNote, INLINE_IMG } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { file2_box_chunks, file2_chunks, file2_max, File2In } from '../../core/index.ts'
import { FRAME_HEAD, MAIL_GOT, MAIL_LINK } from '../frames.ts'
import { ports } from '../ports.ts'
import { noteArrival } from '../records.ts'
import { byOlderRoad, olderRoad } from '../road.ts'
import type { FileLink } from '../types.ts'
import { fileOf, lifetimeOf, metaIn, playTimeOf } from './described.ts'
import { fetchFile } from './download.ts'

const AUTO_PICTURE = 4 * 2 ** 20
const AUTO_RECORDING = 32 * 2 ** 20

/** The one owner of file frames. A refused one leaves no trace: no message and no answer. */
export function onFileFrame(peer: PeerKey, data: Uint8Array, psk: boolean | undefined, rctr: number): void | Promise<void> {
  if (data[5]! < MAIL_LINK && byOlderRoad()) return olderRoad().then((road) => road.takeFrame(peer, data, !!psk, rctr))
  const payload = data.subarray(FRAME_HEAD)
  const fid = hex(data.subarray(1, 5))
  switch (data[5]) {
    case MAIL_LINK: return onLink(peer, payload, !!psk, rctr, fid)
    case MAIL_GOT: {
      const arrived = dec(payload.subarray(0, 64))
      if (HEX16.test(arrived)) noteArrival(peer, arrived)
      return
    }
    case 1: return
    default: return oldPeer(peer)
  }
}

/** Strict: the link's own numbers must agree with each other and with what the peer says of the file. */
export function checkLink(fm: unknown, size: unknown): FileLink | null {
  // 109 bytes, with the erase secret 141, and 32 for each further mailbox.
  if (typeof fm !== 'string' || fm.length < 218 || fm.length > 1370 || fm.length % 64 !== 26 || !/^[0-9a-f]+$/.test(fm)) return null
  if (!Number.isInteger(size) || (size as number) < 0 || (size as number) > file2_max()) return null
  let inn: File2In | undefined
  try {
    inn = new File2In(unhex(fm))
    const [id, n] = [inn.fid(), inn.n()]
    const sound = HEX16.test(id) && n >= 1 && n <= file2_chunks(file2_max())
      && inn.boxes() === Math.ceil(n / file2_box_chunks()) && inn.size() === size
    return sound ? { fm, id, n } : null
  } catch {
    return null
  } finally {
    inn?.free()
  }
}

/** A link sent twice is taken once. */
export const hasFile = (messages: readonly Message[], fid: Hex): boolean =>
  messages.some(({ loc, file }) => loc?.['id'] === fid || file?.f2 === fid)

function onLink(peer: PeerKey, payload: Uint8Array, psk: boolean, rctr: number, fid: Hex): void {
  const c = state.contacts[peer]
  if (!c || c.blocked) return
  const meta = metaIn(payload)
  const link = meta && checkLink(meta['fm'], meta['size'])
  // Where its message was deleted meanwhile, or went to the archive, the start of the id tells, as long as a text's.
  if (!link || hasFile([...c.messages, ...c._older ?? []], link.id) || midDup(peer, link.id.slice(0, 16))) return
  fetchByItself(showFile(peer, meta, { psk, rctr, fid }, { loc: { ...link } }))
}

/** The frame that a file was first heard of in. */
export interface FileFrame {
  psk: boolean
  rctr: number
  fid: Hex
}

/** Its message, whether the file is here already (`id`) or can be fetched (`loc`). */
export function showFile(
  peer: PeerKey, meta: Record<string, unknown>, { psk, rctr, fid }: FileFrame, { id, loc }: { id?: string; loc?: Record<string, unknown> },
): Message {
  const m = addMessage(peer, 'them', '', 0, psk)!
  delete m.text
  Object.assign(m, { file: { ...fileOf(meta), fid, ...(id && { id }) }, ...playTimeOf(meta), ...(loc && { loc }), ...(rctr && { rctr: rctr >>> 0 }) })
  stampLifetime(peer, m, lifetimeOf(meta))
  save('f2')
  incoming(peer)
  takePlaceBefore(peer, Number(meta['next']) || 0)
  markDirty('chat', 'contacts')
  if (loc && vidIsVideo(m.file)) ports.videoOffered(m, peer)
  return m
}

/** Recordings and pictures of a usual size come without being asked for. */
export function comesByItself({ file }: Message): boolean {
  const { size = 0, mime = '', voice, vnote } = file ?? {}
  return voice || vnote ? size <= AUTO_RECORDING : INLINE_IMG.has(mime.toLowerCase()) && size <= AUTO_PICTURE
}
export function fetchByItself(m: Message): void {
  if (comesByItself(m)) void fetchFile(m, true)
}

const told = new Set<PeerKey>()
function oldPeer(peer: PeerKey): void {
  const c = state.contacts[peer]
  if (!c || c.blocked || c.unknown || told.has(peer)) return
  told.add(peer)
  addNote(peer, 'file2.oldPeer')
  save('f2')
  markDirty('chat', 'contacts')
}
