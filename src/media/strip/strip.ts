/**
 * Takes out of a video what its camera and editor wrote into it, where it lies: the file keeps its length, and every sample
 * its place. Done twice it does nothing the second time, and that is the proof asked of every output.
 */
import { vidSniff } from './family.ts'
import { _vsWebm } from './matroska.ts'
import { _vsMp4 } from './movie.ts'
import { _vsNoop, type ContainerKind, type MediaInfo, type Patch, type StripPlan } from './plan.ts'
import { _VS_WIN, _vsReader, type Source } from './reader.ts'
import { _vsFail, Refusal } from './refusal.ts'

export type StripResult<T extends Source = Source> = {
  ok: true
  /** The very input when it was clean. */
  out: T
  kind: ContainerKind
  mime: string
  /** Whether a picture, a sound track stayed. */
  video: boolean
  audio: boolean
  info: MediaInfo
  removed: string[]
  gap: number
  changed: boolean
} | { ok: false; err: string }

/** Never fails: what cannot be proven clean comes back as a refusal, and then nothing of the file may leave as a video. */
export async function stripVideoMeta<T extends Source>(src: T, opts: { verify?: boolean } = {}): Promise<StripResult<T>> {
  try {
    const P = await _vsPlan(src)
    const changed = !(await _vsNoop(P.rd, P))
    const out = changed ? await _vsApply(src, P) : src
    if (opts.verify !== false) {
      const again = await _vsPlan(out)
      if (!(await _vsNoop(again.rd, again))) _vsFail('verify')
    }
    const { kind, mime, video, audio, info, removed, gap } = P
    return { ok: true, out, kind, mime, video, audio, info, removed, gap, changed }
  } catch (error) {
    return { ok: false, err: error instanceof Refusal ? error.vs : 'internal' }
  }
}

export async function isVideoMetadataFree(src: Source): Promise<boolean> {
  try {
    const P = await _vsPlan(src)
    return await _vsNoop(P.rd, P)
  } catch {
    return false
  }
}

async function _vsPlan(src: Source): Promise<StripPlan> {
  const rd = _vsReader(src)
  const P: StripPlan = {
    rd, size: rd.size, patches: [], removed: [], nodes: { n: 0 }, kind: 'mp4', mime: '', video: false, audio: false,
    info: { dur: 0, w: 0, h: 0, rot: 0 }, gap: 0,
  }
  const family = vidSniff(await rd.at(0, 16)) ?? _vsFail('not-video')
  await (family === 'ebml' ? _vsWebm(P) : _vsMp4(P))
  P.patches.sort((a, b) => a.o - b.o)
  let end = 0
  for (const { o, n } of P.patches) {
    if (o < end) _vsFail('internal-overlap')
    end = o + n
  }
  if (end > P.size) _vsFail('internal-overlap')
  return P
}

/** A copy of an array; of a file one made of its own slices, so that no more than a window of it is ever in memory. */
async function _vsApply<T extends Source>(src: T, P: StripPlan): Promise<T> {
  if (src instanceof Uint8Array) return overwritten(src.slice(), 0, P.patches) as T
  const parts: Blob[] = []
  const zeros = new Blob([new Uint8Array(_VS_WIN)])
  let at = 0
  for (const run of runsOf(P.patches)) {
    const { o } = run[0]!
    const end = run.at(-1)!.o + run.at(-1)!.n
    if (o > at) parts.push(src.slice(at, o))
    if (run.length > 1 || run[0]!.w) {
      const bytes = run.length > 1 ? new Uint8Array(await src.slice(o, end).arrayBuffer()) : new Uint8Array(end - o)
      parts.push(new Blob([overwritten(bytes, o, run) as BlobPart]))
    } else for (let left = end - o; left > 0; left -= zeros.size) parts.push(left < zeros.size ? zeros.slice(0, left) : zeros)
    at = end
  }
  if (at < P.size) parts.push(src.slice(at))
  return new Blob(parts, { type: P.mime }) as T
}

/** Patches of a buffer that lies at `start` in the file. */
function overwritten(bytes: Uint8Array, start: number, patches: readonly Patch[]): Uint8Array {
  for (const { o, n, w } of patches) {
    if (w) bytes.set(w, o - start)
    else bytes.fill(0, o - start, o - start + n)
  }
  return bytes
}

/**
 * Patches close to each other, a window at most. Browsers take ever longer to read a file of many thousand parts, and a phone
 * writes a message into every picture: what lies between such patches is copied with them.
 */
function runsOf(patches: readonly Patch[]): Patch[][] {
  const runs: Patch[][] = []
  let end = -Infinity
  for (const patch of patches) {
    const run = runs.at(-1)
    if (run && patch.o - end < NEAR && patch.o + patch.n - run[0]!.o <= _VS_WIN) run.push(patch)
    else runs.push([patch])
    end = patch.o + patch.n
  }
  return runs
}
const NEAR = 1 << 14
