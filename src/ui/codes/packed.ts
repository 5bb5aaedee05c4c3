/** One file as a payload: what it is called, then its bytes as they are. */
import { dec, enc, gConcat } from '../../base/bytes.ts'
import { safeMeta } from '../../vault/index.ts'

const FILE_MAGIC = 0x46
export const FILE_QR_MAX = 48 * 2 ** 20
const NAME_CHARS = 200
const ANY = 'application/octet-stream'

export function packFile({ name, type }: Pick<File, 'name' | 'type'>, bytes: Uint8Array): Uint8Array {
  const meta = enc(JSON.stringify({ name: (name || 'file').slice(0, NAME_CHARS), mime: type || ANY }))
  return gConcat(Uint8Array.of(FILE_MAGIC, meta.length & 0xff, meta.length >> 8), meta, bytes)
}

/** Nothing for a payload of another kind. A file whose description is broken still comes. */
export function unpackFile(payload: Uint8Array): { name: string; mime: string; bytes: Uint8Array } | undefined {
  if (payload[0] !== FILE_MAGIC || payload.length < 3) return undefined
  const start = 3 + payload[1]! + 256 * payload[2]!
  let meta: Record<string, unknown> = {}
  try {
    meta = safeMeta(JSON.parse(dec(payload.subarray(3, start))))
  } catch {
    // Its bytes are what counts.
  }
  const text = (value: unknown): string => (typeof value === 'string' ? value.slice(0, NAME_CHARS) : '')
  return { name: text(meta.name) || 'file', mime: text(meta.mime) || ANY, bytes: payload.subarray(start) }
}
