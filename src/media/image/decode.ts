import { decodeDimsOk, type Dims } from './dimensions.ts'

/** A size stands behind the metadata, which a shorter head would not reach. */
const HEAD = 1 << 16

/** The decoded picture, which the caller closes; nothing when its header states an absurd size or no decoder takes it. */
export async function safeCreateImageBitmap(file: Blob): Promise<ImageBitmap | undefined> {
  try {
    const head = new Uint8Array(await file.slice(0, HEAD).arrayBuffer())
    return decodeDimsOk(head) ? await createImageBitmap(file) : undefined
  } catch {
    return undefined
  }
}

export async function imageDims(file: Blob): Promise<Dims | undefined> {
  const picture = await safeCreateImageBitmap(file)
  if (!picture) return undefined
  const { width: w, height: h } = picture
  picture.close()
  return w && h ? { w, h } : undefined
}

/** More than what comes without being asked for: no size hides behind metadata. */
const SHOWN_HEAD = 1 << 22

/**
 * Whether the picture at this address may be shown unasked. A few kilobytes can unfold to hundreds of megapixels, and the whole
 * page stands still while the browser paints them.
 */
export async function isShowable(address: string): Promise<boolean> {
  try {
    const picture = await (await fetch(address)).blob()
    return decodeDimsOk(new Uint8Array(await picture.slice(0, SHOWN_HEAD).arrayBuffer()))
  } catch {
    return true // Then the browser has no picture either.
  }
}
