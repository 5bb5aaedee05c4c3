/** The first picture that somebody sees of a video becomes its still picture, where it has none. */
import { vidGrab, vidJpeg } from '../../media/index.view.ts'
import { tileChanged } from '../changes.ts'
import { vidPosterPut, vidPosterSync, vidPosterUrl } from '../posters.ts'
import { vidDur, vidEl, vidStale } from './element.view.ts'
import type { Load } from './state.view.ts'

/** Films often begin in black: then later. */
export function isTimeForStill(load: Load): boolean {
  const first = Math.min(1, (vidDur() || 4) / 4)
  return !load.grabbed && vidEl().videoWidth > 0 && vidEl().currentTime >= first * (load.black ? 2 : 1)
}

export function vidLearnPoster(load: Load): void {
  const { src } = load
  const fid = src.fid()
  if (load.grabbed || vidStale()) return
  load.grabbed = true
  if (!fid || src.ttl() || !src.trusted() || vidPosterSync(fid)) return
  const grab = vidGrab(vidEl())
  if (!grab) return
  if (grab.isBlack && !load.black) {
    load.black++
    load.grabbed = false
    return
  }
  void keep()

  async function keep(): Promise<void> {
    const jpeg = (await vidPosterUrl(fid!)) ? null : await vidJpeg(grab!.canvas)
    if (jpeg && (await vidPosterPut(fid!, jpeg, src.isThere))) tileChanged.emit(src.key)
  }
}
