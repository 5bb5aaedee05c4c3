/** Where a first contact reaches the user: the own default delivery queue, as it rides presence and initiates. */
import { exactly, gConcat } from '../../base/bytes.ts'
import { card_decode, queue_card } from '../../core/index.ts'
import { state } from '../../state/state.ts'

const known = { card: '', bytes: undefined as Uint8Array | undefined }

/** Queue id, write token and proof-of-work flag: 33 bytes. Nothing while the card has no queue. */
export function myQueueBytes(): Uint8Array | undefined {
  if (state.myCard && state.myCard === known.card) return known.bytes
  try {
    const card = state.myCard || queue_card(state.account!, 0n, true)
    const seen = card_decode(card)
    try {
      if (!seen.has_queue) return undefined
      const bytes = gConcat(
        exactly(seen.queue_id, 16, 'queue id'), exactly(seen.write_token, 16, 'write token'),
        Uint8Array.of(seen.require_pow ? 1 : 0),
      )
      Object.assign(known, { card, bytes })
      return bytes
    } finally {
      seen.free()
    }
  } catch {
    return undefined // Not remembered: the next frame asks again.
  }
}
