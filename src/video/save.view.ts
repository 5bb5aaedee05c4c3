/** A video leaves the client as a file: named by what its bytes are, whatever its sender called it. */
import { onWebKit } from '../base/engine.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { vidSaveName } from '../media/index.ts'
import { saveBytes, saveRefused } from '../media/index.view.ts'
import { _lb, type VideoItem } from '../viewer/index.view.ts'
import { heldSlot, vidSlot, vidSlotFree, type Slot } from './slot.ts'
import type { VidSource } from './source.ts'

/** It goes on when the viewer is closed meanwhile. */
async function take(src: VidSource): Promise<Slot | null> {
  const slot = heldSlot(src) ?? (src.fid() ? await vidSlot(src, undefined, true) : null)
  if (!slot) toast(t('files.gone'))
  return slot
}

/** The browser holds what it still writes. */
function release(src: VidSource): void {
  if (_lb?.vItem?.key !== src.key && heldSlot(src)) vidSlotFree()
}

export async function vidSaveSrc(src: VidSource): Promise<boolean> {
  if (saveRefused(true)) return false
  const slot = await take(src)
  if (!slot) return false
  saveBytes(slot.blob, vidSaveName(src.name(), slot.type ?? ''))
  release(src)
  return true
}

export const vidSaveItem = ({ src }: VideoItem): void => void vidSaveSrc(src as VidSource)

export function vidShareItem({ src }: VideoItem): void {
  const video = src as VidSource
  const slot = heldSlot(video)
  // Without a wait in between: an iPhone shares only inside the press.
  if (slot) void share(video, slot)
  else void take(video).then((made) => made && share(video, made))
}

/** Most lists of applications take an MP4, and no film of QuickTime, which is the same inside. */
function vidShareFile(src: VidSource, { blob, type }: Slot): File {
  const its = type === 'video/quicktime' && !onWebKit() ? 'video/mp4' : (type ?? 'video/mp4')
  return new File([blob], vidSaveName(src.name(), its), { type: its })
}

async function share(src: VidSource, slot: Slot): Promise<void> {
  try {
    const file = vidShareFile(src, slot)
    if (navigator.canShare?.({ files: [file] })) {
      // Alone: with words beside it, some systems no longer offer to keep it among the films.
      await navigator.share({ files: [file] })
      return release(src)
    }
  } catch (error) {
    if ((error as Error).name === 'AbortError') return release(src)
  }
  await vidSaveSrc(src)
}
