/** Takes the frames of the older roads. Each piece lies in the store before its envelope goes, so a restart loses none. */
import { hex } from '../../base/bytes.ts'
import { now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { IncomingTransfer, PeerKey } from '../../state/types.ts'
import { idbDelFile, loadFileBytes, putSealed, storeFile } from '../../store/index.ts'
import { safeMeta, save, xferIndices } from '../../vault/index.ts'
import { FRAME_HEAD } from '../frames.ts'
import { metaIn } from '../receiving/described.ts'
import { showFile } from '../receiving/intake.ts'
import { takeLocator } from './locator.ts'
import { DATA, DECOUPLED, FILE_CHUNK, INLINE_MAX, MAX_FILE_CHUNKS, META } from './pieces.ts'
import { dropXfer, giveUpXfer, isDead, xferKey } from './transfers.ts'

const MAX_INCOMING = 8
/** The one loop that receives everything waits for these writes. */
const QUICK = { tries: 2, quick: true, passing: true }

const u16 = (data: Uint8Array, at: number): number => data[at]! | (data[at + 1]! << 8)

export async function takeFrame(peer: PeerKey, data: Uint8Array, psk: boolean, rctr: number): Promise<void> {
  const c = state.contacts[peer]
  if (!c || c.blocked) return
  const [fid, kind, payload] = [hex(data.subarray(1, 5)), data[5]!, data.subarray(FRAME_HEAD)]
  if (kind === DECOUPLED) return takeLocator(peer, payload, { psk, rctr, fid })
  if (kind !== META && kind !== DATA) return
  const tkey = `${peer}/${fid}`
  const total = u16(data, kind === META ? 6 : 8)
  if (total > MAX_FILE_CHUNKS) return dropXfer(tkey)
  if (!total || isDead(tkey)) return
  const t = state.incomingFiles[tkey] ?? (await begin(tkey, peer, psk, !!c.unknown))
  if (!t) return
  t.ts = now()
  const index = u16(data, 6)
  notePlace(t, kind === META ? -1 : index, rctr)
  if (kind === META) {
    const meta = metaIn(payload)
    if (!meta) return
    t.meta = meta
    if (rctr) t.rctr = rctr
  } else if (index < total) await keepPiece(tkey, t, index, payload)
  t.total = total
  save('xfer')
  await finish(tkey, t)
}

/** Strangers share one place, and push nobody out of theirs. */
async function begin(tkey: string, sk: PeerKey, psk: boolean, unknown: boolean): Promise<IncomingTransfer | undefined> {
  const others = Object.entries(state.incomingFiles)
  if (unknown && others.some(([, { unk }]) => unk)) return undefined
  const known = others.filter(([, { unk }]) => !unk)
  if (!unknown && known.length >= MAX_INCOMING) {
    await giveUpXfer(known.reduce((oldest, one) => (one[1].ts < oldest[1].ts ? one : oldest))[0])
  }
  return (state.incomingFiles[tkey] = { meta: null, total: null, chunks: {}, ts: now(), sk, psk, ...(unknown && { unk: 1 }) })
}

function notePlace(t: IncomingTransfer, place: number, rctr: number): void {
  if (!rctr || (t.ho !== undefined && place <= t.ho)) return
  t.ho = place
  t.hn = rctr - 1
}

async function keepPiece(tkey: string, t: IncomingTransfer, index: number, bytes: Uint8Array): Promise<void> {
  const volatile = (t['_vol'] ??= new Set<number>()) as Set<number>
  const store = async (at: number): Promise<boolean> => {
    const stored = await putSealed(xferKey(tkey, at), t.chunks[at]!, { ...QUICK })
    if (stored) volatile.delete(at)
    else volatile.add(at)
    return stored
  }
  // What a full disk refused goes first, and one failure is enough for now.
  for (const at of [...volatile]) if (!(await store(at))) break
  if (t.chunks[index]) return
  t.chunks[index] = bytes.slice(0, FILE_CHUNK)
  await store(index)
}

const isWhole = ({ meta, total, chunks }: IncomingTransfer): boolean =>
  !!meta && !!total && Array.from({ length: total }, (_, index) => index).every((index) => chunks[index])

async function finish(tkey: string, t: IncomingTransfer): Promise<void> {
  if (isWhole(t) && state.incomingFiles[tkey] === t) await commitIncomingFile(tkey, t)
}

/**
 * The pieces stay in the store: until the record names the file, a crash must find them. The store's own collection takes them
 * afterwards.
 */
async function commitIncomingFile(tkey: string, t: IncomingTransfer): Promise<void> {
  const meta = safeMeta(t.meta)
  const pieces = Array.from({ length: t.total! }, (_, index) => t.chunks[index]!)
  const length = pieces.reduce((sum, { length }) => sum + length, 0)
  const declared = Math.floor(Number(meta['size'] ?? -1))
  const size = declared >= 0 && declared <= length ? declared : length
  if (size > INLINE_MAX) return dropXfer(tkey)
  const whole = new Uint8Array(size)
  let at = 0
  for (const piece of pieces) {
    whole.set(piece.subarray(0, size - at), at)
    at = Math.min(size, at + piece.length)
  }
  const id = await storeFile(whole, { tries: 2 })
  if (!id) return giveUpXfer(tkey, 'sys.fileRecvSaveFail')
  delete state.incomingFiles[tkey]
  const c = state.contacts[t.sk]
  if (!c || c.blocked) return idbDelFile(id).then(() => save('xfer'))
  showFile(t.sk, { ...meta, size }, { psk: t.psk, rctr: t.rctr ?? 0, fid: tkey.split('/')[1]! }, { id })
}

/** After a start: the record lists which pieces there were, the store has them. */
export async function rehydrateIncomingFiles(): Promise<void> {
  for (const [tkey, t] of Object.entries(state.incomingFiles)) {
    if (!t._pend) continue
    for (const index of xferIndices(t)) {
      const bytes = await loadFileBytes(xferKey(tkey, index))
      if (bytes) t.chunks[index] ??= bytes
    }
    delete t._pend
    await finish(tkey, t)
  }
}
