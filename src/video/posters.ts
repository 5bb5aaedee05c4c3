/** The still picture of a video: sealed beside its file on this device, and sent to nobody. */
import { vidThImage } from '../media/index.ts'
import { idbDelFile, loadFileBytes, posterKey, putSealed } from '../store/index.ts'

const VID_POSTER_CAP = 150
const PLACEHOLDERS_MAX = 256

/** Addresses, from the least to the most recently used. */
export const VID_POSTER = new Map<string, string>()
const VID_POSTER_P = new Map<string, Promise<string | null>>()
/** Known to have none: a repaint asks no store. */
export const VID_POSTER_NONE = new Set<string>()
export const VID_TH = new Map<string, string | null>()
/** A lock ends what was read before it. */
let reading = 0

export function vidPosterSync(fid: string): string | null {
  const url = VID_POSTER.get(fid)
  if (url === undefined) return null
  VID_POSTER.delete(fid)
  VID_POSTER.set(fid, url)
  return url
}

function show(fid: string, jpeg: Uint8Array): string {
  drop(fid)
  const url = URL.createObjectURL(new Blob([jpeg as BlobPart], { type: 'image/jpeg' }))
  VID_POSTER.set(fid, url)
  VID_POSTER_NONE.delete(fid)
  const [oldest] = VID_POSTER.keys()
  if (VID_POSTER.size > VID_POSTER_CAP) drop(oldest!)
  return url
}

function drop(fid: string): void {
  const url = VID_POSTER.get(fid)
  if (url) URL.revokeObjectURL(url)
  VID_POSTER.delete(fid)
}

export function vidPosterUrl(fid: string): Promise<string | null> {
  const there = vidPosterSync(fid)
  if (there || VID_POSTER_NONE.has(fid)) return Promise.resolve(there)
  let pending = VID_POSTER_P.get(fid)
  if (!pending) {
    pending = read(fid).finally(() => {
      if (VID_POSTER_P.get(fid) === pending) VID_POSTER_P.delete(fid)
    })
    VID_POSTER_P.set(fid, pending)
  }
  return pending
}

async function read(fid: string): Promise<string | null> {
  const mine = reading
  const jpeg = await loadFileBytes(posterKey(fid)).catch(() => null)
  if (mine !== reading) return null
  // One that was made meanwhile is as good.
  const made = vidPosterSync(fid)
  if (made) return made
  if (jpeg) return show(fid, jpeg)
  VID_POSTER_NONE.add(fid)
  return null
}

/** `isThere`: whether its message still is, once it is written. */
export async function vidPosterPut(fid: string, jpeg: Uint8Array, isThere: () => boolean): Promise<boolean> {
  const mine = reading
  if (!(await putSealed(posterKey(fid), jpeg))) return false
  if (mine !== reading || !isThere()) {
    await idbDelFile(posterKey(fid))
    return false
  }
  show(fid, jpeg)
  return true
}

/** The blur that came with the message, as an address. */
export function vidThUrl(th: string | null): string | null {
  if (!th) return null
  let url = VID_TH.get(th)
  if (url === undefined) {
    url = vidThImage(th)
    VID_TH.set(th, url)
    const [oldest] = VID_TH.keys()
    if (VID_TH.size > PLACEHOLDERS_MAX) VID_TH.delete(oldest!)
  }
  return url
}

/** Its file is gone; without one, all of them: the client locks. */
export function forgetPoster(fid?: string): void {
  if (fid === undefined) {
    reading++
    for (const one of [...VID_POSTER.keys()]) drop(one)
    VID_POSTER_NONE.clear()
    VID_POSTER_P.clear()
    return
  }
  drop(fid)
  VID_POSTER_NONE.delete(fid)
  VID_POSTER_P.delete(fid)
}
