/** Whether this device has the decoder that a video needs. Only a clear no is a no: whatever is unsure is tried. */
import { withTimeout } from '../../base/time.ts'
import type { CodecFamily, VidCodecInfo } from './codec.ts'

export type Decodable = 'yes' | 'no' | 'maybe'

export interface DecoderQueries {
  /** The player's own answer to a type: "", "maybe" or "probably". */
  canPlay: (type: string) => string
  /** Null where the platform has no such query. */
  info: ((configuration: MediaDecodingConfiguration) => Promise<{ supported: boolean }>) | null
  /** WebKit, whose own framework plays more than can be asked for. */
  wk: boolean
}

const ASK_MS = 1500
/** Nobody but WebKit ships a decoder for these. */
const _VC_NOSTR_FAM = new Set<CodecFamily>(['prores', 'mp4v', 'mjpeg', 'vvc', 'h263'])

export async function vidDecodable(ci: VidCodecInfo | null, size: number, dur: number, caps: DecoderQueries | null): Promise<Decodable> {
  if (!ci || !caps) return 'maybe'
  let answer: Decodable = 'no'
  for (const track of [ci, ...(ci.alts ?? [])]) {
    const own = await _vcAsk(track, size, dur, caps)
    if (own === 'yes') return 'yes'
    if (own === 'maybe') answer = 'maybe'
  }
  return answer
}

async function _vcAsk(ci: VidCodecInfo, size: number, dur: number, caps: DecoderQueries): Promise<Decodable> {
  if (!ci.vc) return _VC_NOSTR_FAM.has(ci.fam) && !caps.wk ? 'no' : 'maybe'
  const exact = await _vcAsk1(ci, ci.vc, size, dur, caps)
  if (exact !== 'no') return exact
  // Perhaps only the profile or a reserved bit was refused, and the decoder is there.
  const plainest = _VC_CANON(ci)
  return plainest && plainest !== ci.vc && (await _vcAsk1(ci, plainest, size, dur, caps)) !== 'no' ? 'maybe' : 'no'
}

function _VC_CANON({ fam, vc, bd }: VidCodecInfo): string {
  const prefix = vc.slice(0, 4)
  if (fam === 'avc') return `${prefix}.42E01E`
  return fam === 'hevc' ? `${prefix}${bd > 8 ? '.2.4.L93.B0' : '.1.6.L93.B0'}` : ''
}

async function _vcAsk1(ci: VidCodecInfo, vc: string, size: number, dur: number, caps: DecoderQueries): Promise<Decodable> {
  const contentType = `${ci.ct}; codecs="${vc}"`
  try {
    const plays = caps.canPlay(contentType)
    if (!caps.info) return plays === 'probably' ? 'yes' : 'maybe'
    const { supported } = await withTimeout(caps.info({
      type: 'file',
      video: { contentType, width: ci.w || 1280, height: ci.h || 720, bitrate: dur > 0 && size > 0 ? Math.ceil((size * 8) / dur) : 4_000_000, framerate: 30 },
    }), ASK_MS, 'decoder query')
    return supported ? 'yes' : plays ? 'maybe' : 'no'
  } catch {
    return 'maybe'
  }
}
