/**
 * Before a video leaves: what it is by its bytes, without what its camera wrote, under a name that says nothing. What can't
 * be proven clean is refused with one sentence, and nothing of it leaves.
 */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { ports } from '../ports.ts'
import type { Source } from '../strip/reader.ts'
import { stripVideoMeta, type StripResult } from '../strip/strip.ts'
import { VID_HEAD, vidClassify, vidLooksVideo, type VideoVerdict } from './classify.ts'
import { noProbe, withContainer } from './probe.ts'

export interface VideoMeta {
  vid: 1
  w?: number
  h?: number
  /** Seconds, to a tenth. */
  dur?: number
  /** The blurred placeholder. */
  th?: string
}
export interface Refused {
  ok: false
  /** For the person who wanted to send it. */
  msg: string
}
export interface PreparedVideo {
  ok: true
  file: File
  mime: string
  meta: VideoMeta
}

/** Files that were prepared: their fields, and the sender's own poster. A send that is tried again brings the same object. */
export const VID_PREPARED = new WeakMap<Blob, { meta: VideoMeta; jpeg: Uint8Array | null }>()

const PROBE_MS = 4000
const NOTICE_MS = 400
const TAIL = 1 << 20
const MAX_SIDE = 10_000
const DAY_S = 86_400

/** `null` for what is no video, or was prepared before: the caller goes on with what it has. */
export async function vidPrepare(file: Blob | null | undefined, mime: string): Promise<PreparedVideo | Refused | null> {
  if (!file || VID_PREPARED.has(file)) return null
  let head: Uint8Array
  try {
    head = new Uint8Array(await file.slice(0, VID_HEAD).arrayBuffer())
  } catch {
    return { ok: false, msg: t('vid.readFail') }
  }
  const verdict = vidClassify(head, mime)
  if (!verdict) return null
  if (!('strip' in verdict)) return vidRefuseMsg(verdict)
  return vidSerial(async () => {
    const notice = setTimeout(() => toast(t('vid.preparing')), NOTICE_MS)
    try {
      const stripped = await vidStripVerdict(file, head, verdict)
      if (!stripped?.ok) return stripped
      const { out, kind, mime: type, info } = stripped.r
      const clean = new File([out], `video.${kind}`, { type })
      const { w, h, dur, th, jpeg } = await ports.probe(clean, info, PROBE_MS).catch(() => withContainer(noProbe(), info))
      const meta: VideoMeta = { vid: 1 }
      if (w > 0 && h > 0) Object.assign(meta, { w: side(w), h: side(h) })
      if (dur > 0 && dur <= DAY_S) meta.dur = Math.round(dur * 10) / 10
      if (th) meta.th = th
      VID_PREPARED.set(clean, { meta, jpeg })
      return { ok: true, file: clean, mime: type, meta }
    } finally {
      clearTimeout(notice)
    }
  })
}

/** For media that lies whole in memory, as a channel's posts do. */
export async function vidPrepareBytes(
  bytes: Uint8Array, mime: string, _name = '',
): Promise<{ ok: true; bytes: Uint8Array; mime: string; name: string } | Refused | null> {
  if (!(bytes instanceof Uint8Array)) return null
  const head = bytes.subarray(0, VID_HEAD)
  const verdict = vidClassify(head, mime)
  if (!verdict) return null
  if (!('strip' in verdict)) return vidRefuseMsg(verdict)
  return vidSerial(async () => {
    const stripped = await vidStripVerdict(bytes, head, verdict)
    if (!stripped?.ok) return stripped
    return { ok: true, bytes: stripped.r.out, mime: stripped.r.mime, name: `video.${stripped.r.kind}` }
  })
}

const side = (length: number): number => Math.min(MAX_SIDE, Math.round(length))

type Stripped<T extends Source> = Extract<StripResult<T>, { ok: true }>

async function vidStripVerdict<T extends Source>(
  src: T, head: Uint8Array, verdict: Extract<VideoVerdict, { strip: true }>,
): Promise<{ ok: true; r: Stripped<T> } | Refused | null> {
  const r = await stripVideoMeta(src)
  if (r.ok) return r.video ? { ok: true, r } : null
  // Sound in a container of videos: a plain file, which is sent as it is.
  if (verdict.audioish && !(await vidHasVideoTrack(src, head))) return null
  return vidRefuseMsg(null, r.err)
}

/** A file's index may stand at its end. What can't be read counts as a video. */
async function vidHasVideoTrack(src: Source, head: Uint8Array): Promise<boolean> {
  if (src instanceof Uint8Array) return vidLooksVideo(src)
  if (vidLooksVideo(head)) return true
  try {
    return vidLooksVideo(new Uint8Array(await src.slice(Math.max(0, src.size - TAIL)).arrayBuffer()))
  } catch {
    return true
  }
}

function vidRefuseMsg(verdict: VideoVerdict | null, code?: string): Refused {
  if (verdict && 'refuse' in verdict) return { ok: false, msg: t('vid.refuseFormat', { fmt: verdict.refuse }) }
  const reason = verdict && 'refuseStrip' in verdict ? verdict.refuseStrip : code
  console.warn(`VID: video refused (${reason ?? '?'})`)
  return { ok: false, msg: t('vid.refuseStrip') }
}

let VID_SER: Promise<unknown> = Promise.resolve()

/** One after the other: each may need a player of its own, and a phone has few. */
function vidSerial<T>(job: () => Promise<T>): Promise<T> {
  const done = VID_SER.then(job)
  VID_SER = done.catch(() => {})
  return done
}
