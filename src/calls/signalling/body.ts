/** What the client itself reads of an offer or an answer. All else is the core's. */
import { bytesEq } from '../../base/bytes.ts'
import { MINUTE_MS, now } from '../../base/time.ts'
import { CALL_PROFILE } from '../media/constants.ts'
import { faults } from '../ports.ts'

export const ID_LENGTH = 16
const PUBLIC_KEY = 32
const SALT = 16
const VARINT_MAX = 10
/** Written into the free end of a body, so that its size stays the same. */
const MARK = [0xa7, 0x58]

/** The caller gave up on such an offer long ago, or their clock is slow: whoever is here all the time can tell. */
const CALL_STALE_MS = 10 * MINUTE_MS

export const callIdOf = (body: Uint8Array): Uint8Array => body.slice(0, ID_LENGTH)
export const sameId = (a: Uint8Array | undefined, b: Uint8Array | undefined): boolean => !!a && !!b && bytesEq(a, b)

export function callMarkProfile(body: Uint8Array): Uint8Array {
  if (body.length < 3 || body.subarray(-3).some((byte) => byte !== 0)) throw new Error('call setup body: no free tail')
  if (faults.isOld) return body
  const marked = body.slice()
  marked.set([...MARK, CALL_PROFILE], marked.length - 3)
  return marked
}

/** The way of encoding sound that the sender speaks; 1 for those that name none. */
export function callBodyProfile(body: Uint8Array): number {
  const [first, second, profile] = body.subarray(-3)
  return body.length >= 3 && first === MARK[0] && second === MARK[1] ? profile! : 1
}

/** Walks a body of the peer's. Fails where it ends too early. */
class Walk {
  constructor(private readonly body: Uint8Array, private at: number) {}

  varint(longest = VARINT_MAX): number {
    let value = 0
    for (let i = 0; i < longest; i++) {
      const byte = this.body[this.at++]
      if (byte === undefined) break
      value += (byte & 127) * 128 ** i
      if (byte < 128) return value
    }
    throw new RangeError('no number')
  }

  take(length: number): Uint8Array {
    const from = this.at
    this.at += length
    if (this.at > this.body.length) throw new RangeError('too short')
    return this.body.slice(from, this.at)
  }
}

function walked<T>(body: Uint8Array, read: (walk: Walk) => T): T | undefined {
  try {
    return read(new Walk(body, ID_LENGTH))
  } catch {
    return undefined
  }
}

export const callOfferAge = (offer: Uint8Array): number | undefined => walked(offer, (walk) => now() - walk.varint(8) + faults.olderMs)

export const isStale = (offer: Uint8Array): boolean => (callOfferAge(offer) ?? 0) > CALL_STALE_MS

/** The relays that the peer can use, as it names them; nothing for a body that cannot be read. */
export const callPeerSet = (body: Uint8Array, offer: boolean): Uint8Array | undefined => walked(body, (walk) => {
  if (offer) walk.varint()
  walk.take(PUBLIC_KEY)
  walk.take(walk.varint())
  walk.take(SALT)
  walk.take(walk.varint())
  return walk.take(walk.varint())
})
