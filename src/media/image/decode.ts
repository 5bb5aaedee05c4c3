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
