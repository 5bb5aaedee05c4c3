/** From a press on a tile to the viewer. */
import { hush } from '../base/audible.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { sriImport } from '../base/verified.ts'
import { lightboxOpen, openLightbox, warmLightbox } from '../viewer/index.view.ts'
import { VID_ACTED } from './acted.ts'
import { vidGalleryFor, vidItem } from './gallery.view.ts'
import type { VidSource } from './source.ts'

type Room = typeof import('./stage/room.view.ts')
let loading: Promise<Room> | undefined
export let room: Room | undefined

/** Ahead of the first press: some platforms let a video sound only while it lasts. */
export function warmStage(): Promise<Room> {
  loading ??= Promise.all([sriImport(() => import('./stage/room.view.ts')), warmLightbox()]).then(([loaded]) => {
    loaded.wireStage()
    return (room = loaded)
  }).catch((error: unknown) => {
    loading = undefined
    throw error
  })
  return loading
}

export async function vidOpen(src: VidSource): Promise<void> {
  hush()
  VID_ACTED.add(src.key)
  if (!room) {
    try {
      await warmStage()
    } catch {
      return toast(t('lb.noLoad'))
    }
  }
  void openLightbox('', src.name(), vidGalleryFor(src))
  if (lightboxOpen()) room!.vidLbShow(vidItem(src), true)
}
