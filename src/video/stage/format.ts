/** What a film's bytes say of its format, and whether this device can decode it. */
import { vidCodecInfo, vidCodecLabel, vidDecodable, type Decodable, type DecoderQueries } from '../../media/index.ts'
import type { Slot } from '../slot.ts'
import type { VidSource } from '../source.ts'
import { codecOf, VID_CI, type Facts } from '../verdicts.ts'

export const formatOf = (fid: string | null, short = false): string => {
  const info = codecOf(fid)
  return info ? vidCodecLabel(info, short) : ''
}

/** Before the player sees the bytes: some play the sound of what they can't decode over a black picture. */
export async function vidPrecheck(src: VidSource, { blob }: Slot, queries: DecoderQueries): Promise<Decodable> {
  const fid = src.fid()
  const facts: Facts = (fid && VID_CI.get(fid)) || { info: await vidCodecInfo(blob) }
  if (fid) VID_CI.set(fid, facts)
  if (!facts.info) return 'maybe'
  facts.answer = facts.played ? 'yes' : await vidDecodable(facts.info, blob.size, src.dur(), queries)
  return facts.answer
}
