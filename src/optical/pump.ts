/** Bytes through the browser's compression, which works as a stream. */

type Pair = { readable: ReadableStream<Uint8Array>; writable: WritableStream<BufferSource> }

/** Raises on a damaged input, and when more than `most` bytes come out: few bytes can claim to be gigabytes. */
export async function pumpStream(stream: Pair, bytes: Uint8Array, most = Infinity): Promise<Uint8Array[]> {
  const chunks: Uint8Array[] = []
  const reader = stream.readable.getReader()
  let length = 0
  // Read before anything is written: once the far side is full, the near side takes no more.
  const drain = async (): Promise<void> => {
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      chunks.push(part.value)
      length += part.value.length
      if (length <= most) continue
      await reader.cancel()
      throw new RangeError('more than announced')
    }
  }
  const fill = async (): Promise<void> => {
    const writer = stream.writable.getWriter()
    await writer.write(bytes as BufferSource)
    await writer.close()
  }
  await Promise.all([drain(), fill()])
  return chunks
}
