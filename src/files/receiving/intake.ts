/** A link arrives: a peer's word about a file, believed in nothing before it was checked, and shown as a message at once. */
import { dec, hex, HEX16, unhex } from '../../base/bytes.ts'
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { VID_TH_RE } from '../../media/index.ts'
import { incoming, secsForTtl, stampLifetime, takePlaceBefore } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { FileRef, Hex, Message, PeerKey } from '../../state/types.ts'
import { addMessage } from '../../store/index.ts'
import { safeMeta, save } from '../../vault/index.ts'
import { INLINE_IMG } from '../../chats/index.ts'
import { file2_box_chunks, file2_chunks, file2_max, File2In } from '../../core/index.ts'
import { FRAME_HEAD, MAIL_GOT, MAIL_LINK } from '../frames.ts'
import { ports } from '../ports.ts'
import type { FileLink } from '../types.ts'
import { fetchFile } from './download.ts'

const AUTO_PICTURE = 4 * 2 ** 20
const AUTO_RECORDING = 32 * 2 ** 20
const VN_VIEW_SECS = 30
const NAME_CHARS = 200
const TYPE_CHARS = 100

/** The one owner of file frames. A refused one leaves no trace: no message and no answer. */
export function onFileFrame(peer: PeerKey, data: Uint8Array, psk: boolean | undefined, rctr: number): void {
  const payload = data.subarray(FRAME_HEAD)
  const fid = hex(data.subarray(1, 5))
  switch (data[5]) {
    case MAIL_LINK: return onLink(peer, payload, !!psk, rctr, fid)
    case MAIL_GOT: {
      const arrived = dec(payload.subarray(0, 64))
      if (HEX16.test(arrived)) ports.groupReport(peer, arrived)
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

const clamped = (value: unknown, least: number, most: number): number =>
  Math.min(most, Math.max(least, Number.isFinite(value) ? (value as number) : least))
const textOf = (value: unknown, most: number, otherwise: string): string => String(value ?? '').slice(0, most) || otherwise
/** Line breaks and marks that turn the direction would let a name show another ending than it has. */
const flat = (name: string): string =>
  name.replace(/[\p{Cc}\p{Zl}\p{Zp}\u061c\u200b\u200e\u200f\u202a-\u202e\u2066-\u2069\ufeff]+/gu, ' ').trim()

/** What a message keeps of a peer's description, group messages included. */
export function fileOf(meta: Record<string, unknown>): FileRef {
  const { w, h, vid, voice, vnote, wave, th } = meta
  const dur = clamped(meta['dur'], 0, 60)
  const seconds = clamped(meta['dur'], 0, 86_400)
  return {
    name: flat(textOf(meta['name'], NAME_CHARS, 'file')) || 'file',
    mime: textOf(meta['mime'], TYPE_CHARS, 'application/octet-stream'),
    size: meta['size'] as number,
    ...(Number(w) > 0 && Number(h) > 0 && { w: Math.trunc(clamped(w, 1, 10_000)), h: Math.trunc(clamped(h, 1, 10_000)) }),
    ...(voice && dur > 0 ? {
      voice: true, dur, ...(Array.isArray(wave) && { wave: wave.slice(0, 64).map((height) => Math.trunc(clamped(height, 0, 255))) }),
    } : {}),
    ...(vnote ? { vnote: true, ...(dur > 0 && { dur }) } : {}),
    ...(vid && !voice && !vnote ? {
      vid: true, ...(seconds > 0 && { dur: Math.round(seconds * 10) / 10 }),
      ...(typeof th === 'string' && VID_TH_RE.test(th) && { th }),
    } : {}),
  }
}

function onLink(peer: PeerKey, payload: Uint8Array, psk: boolean, rctr: number, fid: Hex): void {
  const c = state.contacts[peer]
  if (!c || c.blocked) return
  let meta: Record<string, unknown>
  try {
    meta = safeMeta(JSON.parse(dec(payload)))
  } catch {
    return
  }
  const link = checkLink(meta['fm'], meta['size'])
  if (!link || hasFile([...c.messages, ...c._older ?? []], link.id)) return
  const m = addMessage(peer, 'them', '', 0, psk)!
  delete m.text
  Object.assign(m, { loc: { ...link }, file: { ...fileOf(meta), fid }, rctr: rctr >>> 0 })
  const noteSeconds = clamped(meta['vttl'] || VN_VIEW_SECS, 10, 60)
  stampLifetime(peer, m, m.file!.vnote ? noteSeconds * 1000 : secsForTtl(clamped(meta['ttl'], 0, 5)))
  save('f2')
  incoming(peer)
  takePlaceBefore(peer, Number(meta['next']) || 0)
  markDirty('chat', 'contacts')
  fetchByItself(m)
}

/** Recordings and pictures of a usual size come without being asked for. */
export function fetchByItself(m: Message): void {
  const { size = 0, mime = '', voice, vnote } = m.file ?? {}
  const small = voice || vnote ? size <= AUTO_RECORDING : INLINE_IMG.has(mime.toLowerCase()) && size <= AUTO_PICTURE
  if (small) void fetchFile(m, true)
}

const told = new Set<PeerKey>()
function oldPeer(peer: PeerKey): void {
  const c = state.contacts[peer]
  if (!c || c.blocked || c.unknown || told.has(peer)) return
  told.add(peer)
  addMessage(peer, 'sys', t('file2.oldPeer'))
  save('f2')
  markDirty('chat', 'contacts')
}
