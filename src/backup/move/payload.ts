/** An account as a stream carries it: the first byte says whether the rest was made smaller. */
import { dec, enc, gConcat } from '../../base/bytes.ts'
import { gunzipBytes, gzipBytes } from '../../optical/index.ts'

const PLAIN = 0
const SMALLER = 1
/** No account is near it, and a few bytes may claim to be far more. */
const MOST = 256 * 2 ** 20

export async function packAccount(bundle: string): Promise<Uint8Array> {
  const raw = enc(bundle)
  const smaller = await gzipBytes(raw)
  return smaller && smaller.length < raw.length ? gConcat(Uint8Array.of(SMALLER), smaller) : gConcat(Uint8Array.of(PLAIN), raw)
}

/** Raises when it does not unpack. */
export const unpackAccount = async (payload: Uint8Array): Promise<string> =>
  dec(payload[0] === SMALLER ? await gunzipBytes(payload.subarray(1), MOST) : payload.subarray(1))
