/** A reply carries its quote with it: a wrapper around the text, so nothing has to be found on the peer's device. */
import { dec, enc, gConcat } from '../../base/bytes.ts'
import type { Quote } from '../../state/types.ts'
import { REPLY } from './markers.ts'

export const QUOTE_CHARS = 160
const ID_CHARS = 64
const NAME_CHARS = 48

/** One length byte and the text, cut at a character so that its length fits the byte. */
function field(text: string, chars: number): Uint8Array {
  let bytes = enc(text.slice(0, chars).replace(/[\ud800-\udbff]$/, ''))
  if (bytes.length > 255) {
    let end = 255
    while ((bytes[end]! & 0xc0) === 0x80) end--
    bytes = bytes.subarray(0, end)
  }
  return gConcat(Uint8Array.of(bytes.length), bytes)
}

export function wrapReplyBytes(inner: Uint8Array, rep: Quote | null | undefined): Uint8Array {
  if (!rep) return inner
  return gConcat(
    Uint8Array.of(REPLY), field(rep.id, ID_CHARS), field(rep.name, NAME_CHARS), field(rep.text, QUOTE_CHARS), inner,
  )
}

/** Nothing for a wrapper that ends inside a field. A wrapper without a quote, from older builds, is read too. */
export function readReply(data: Uint8Array): { quote: Quote; inner: Uint8Array } | undefined {
  let at = 1
  const next = (): string | undefined => {
    const length = data[at]
    if (length === undefined || at + 1 + length > data.length) return undefined
    const text = dec(data.subarray(at + 1, at + 1 + length))
    at += 1 + length
    return text
  }
  const id = next()
  const name = id === undefined ? undefined : next()
  if (id === undefined || name === undefined) return undefined
  const text = at < data.length ? next() : ''
  if (text === undefined) return undefined
  return { quote: { id, name, text }, inner: data.subarray(at) }
}
