/** The shown picture, out of the client: to the device or to another application. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { confirmFileRisk, imgSaveName } from '../media/index.ts'
import { saveBytes, saveRefused } from '../media/index.view.ts'

const HEAD = 16

/** It lies decrypted in memory: nothing is decrypted again. */
async function bytesOf(url: string): Promise<Blob | null> {
  try {
    return await (await fetch(url)).blob()
  } catch {
    return null
  }
}

/** `aside`: makes room for a question, which only what is no picture needs. */
export async function _lbDownload(url: string, name: string, aside: () => void): Promise<void> {
  if (saveRefused()) return
  const bytes = await bytesOf(url)
  if (!bytes) return toast(t('files.gone'))
  const head = new Uint8Array(await bytes.slice(0, HEAD).arrayBuffer())
  const picture = imgSaveName(name, head)
  if (!picture) {
    aside()
    if (!(await confirmFileRisk(name, head))) return
  }
  saveBytes(bytes, picture ?? name)
}

export async function lbShare(url: string, name: string, aside: () => void): Promise<void> {
  const bytes = await bytesOf(url)
  try {
    const file = bytes && new File([bytes], (name || 'image').replace(/[\\/:*?"<>|]+/g, '_'), {
      type: bytes.type || 'application/octet-stream',
    })
    // Alone: with words beside it, some systems no longer offer to keep it among the photos.
    if (file && navigator.canShare?.({ files: [file] })) return await navigator.share({ files: [file] })
  } catch (error) {
    // The person thought better of it: nothing else is tried in its place.
    if (error instanceof DOMException && error.name === 'AbortError') return
  }
  await _lbDownload(url, name, aside)
}
