/**
 * Before a video leaves: what it is by its bytes, without what its camera wrote, under a name that says nothing. What can't
 * be proven clean is refused with one sentence, and nothing of it leaves.
 */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { say, type Wording } from '../../state/notes.ts'
import { ports } from '../ports.ts'
import { stripVideoMeta } from '../strip/strip.ts'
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
  /** The same, for a line in a chat. */
  why: Wording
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

/** Sound in a container of videos: a phone's recorder writes its place into it, too. */
export interface CleanSound {
  ok: true
  sound: Blob
}

/** `null` for what is neither, or was prepared before: the caller goes on with what it has. */
export async function vidPrepare(file: Blob | null | undefined, mime: string): Promise<PreparedVideo | CleanSound | Refused | null> {
  if (!file || VID_PREPARED.has(file)) return null
  let head: Uint8Array
  try {
    head = new Uint8Array(await file.slice(0, VID_HEAD).arrayBuffer())
  } catch {
    return refused('vid.readFail')
  }
  const verdict = vidClassify(head, mime)
  if (!verdict) return null
  if (!('strip' in verdict)) return vidRefuseMsg(verdict)
  return vidSerial(async () => {
    const work = prepare(file, head, verdict)
    const notice = setTimeout(() => toast(t('vid.preparing'), work), NOTICE_MS)
    return work.finally(() => clearTimeout(notice))
  })
}

async function prepare(file: Blob, head: Uint8Array, verdict: Walkable): Promise<PreparedVideo | CleanSound | Refused | null> {
  const r = await stripVideoMeta(file)
  // What nobody can walk, but is plain sound, is sent as it is.
  if (!r.ok) return verdict.audioish && !(await vidHasVideoTrack(file, head)) ? null : vidRefuseMsg(null, r.err)
  if (!r.video) return { ok: true, sound: r.out }
  const { out, kind, mime: type, info } = r
  const clean = new File([out], `video.${kind}`, { type })
  const { w, h, dur, th, jpeg } = await ports.probe(clean, info, PROBE_MS).catch(() => withContainer(noProbe(), info))
  const meta: VideoMeta = { vid: 1 }
  if (w > 0 && h > 0) Object.assign(meta, { w: side(w), h: side(h) })
  if (dur > 0 && dur <= DAY_S) meta.dur = Math.round(dur * 10) / 10
  if (th) meta.th = th
  VID_PREPARED.set(clean, { meta, jpeg })
  return { ok: true, file: clean, mime: type, meta }
}

const side = (length: number): number => Math.min(MAX_SIDE, Math.round(length))

type Walkable = Extract<VideoVerdict, { strip: true }>

/** A file's index may stand at its end. What can't be read counts as a video. */
async function vidHasVideoTrack(src: Blob, head: Uint8Array): Promise<boolean> {
  if (vidLooksVideo(head)) return true
  try {
    return vidLooksVideo(new Uint8Array(await src.slice(Math.max(0, src.size - TAIL)).arrayBuffer()))
  } catch {
    return true
  }
}

const refused = (...why: Wording): Refused => ({ ok: false, msg: say(why), why })

function vidRefuseMsg(verdict: VideoVerdict | null, code?: string): Refused {
  if (verdict && 'refuse' in verdict) return refused('vid.refuseFormat', { fmt: verdict.refuse })
  const reason = verdict && 'refuseStrip' in verdict ? verdict.refuseStrip : code
  console.warn(`VID: video refused (${reason ?? '?'})`)
  return refused('vid.refuseStrip')
}

let VID_SER: Promise<unknown> = Promise.resolve()

/** One after the other: each may need a player of its own, and a phone has few. */
function vidSerial<T>(job: () => Promise<T>): Promise<T> {
  const done = VID_SER.then(job)
  VID_SER = done.catch(() => {})
  return done
}
