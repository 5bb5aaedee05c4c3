/** What travels with a stream of codes besides its bytes: how its digest begins, and whether it was made smaller. */
import { gConcat } from '../base/bytes.ts'
import { pumpStream } from './pump.ts'

export async function sha256First8(bytes: Uint8Array): Promise<Uint8Array> {
  return new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as BufferSource), 0, 8)
}

/** Nothing where the browser cannot. */
export const gzipBytes = (bytes: Uint8Array): Promise<Uint8Array | undefined> =>
  Promise.resolve().then(() => pumpStream(new CompressionStream('gzip'), bytes)).then((chunks) => gConcat(...chunks), () => undefined)

/** Raises on damaged input, and on more than `most` bytes. */
export const gunzipBytes = async (bytes: Uint8Array, most: number): Promise<Uint8Array> =>
  gConcat(...(await pumpStream(new DecompressionStream('gzip'), bytes, most)))
