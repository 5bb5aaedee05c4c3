/**
 * How a request travels inside its Noise message: numbered, and padded to a size that tells its class and nothing more.
 */
import { ackForm, frame, ID_SIZE, PAD_B, PAD_CALL, requestSizes, sizeClass } from '../wire/index.ts'

/** Zero belongs to what a relay pushes unasked. */
export function nextRequestId(id: number): number {
  return id === 0xffffffff ? 1 : id + 1
}

/**
 * `receivedUpTo` is given where the relay takes acknowledgements. A fetch then carries it, unless the two added bytes
 * would lift it into the next size.
 */
export function requestFrame(id: number, request: Uint8Array, receivedUpTo?: number): Uint8Array {
  const size = sizeClass(ID_SIZE + request.length, requestSizes(request[0]!))
  const acked = receivedUpTo === undefined ? undefined : ackForm(request, receivedUpTo)
  return frame(id, acked && sizeClass(ID_SIZE + acked.length, PAD_B) === size ? acked : request, size)
}

/** For requests without an answer. The small ones, call media above all, get sizes of their own. */
export function pushFrame(id: number, request: Uint8Array): Uint8Array {
  const length = ID_SIZE + request.length
  return length <= PAD_CALL.at(-1)! ? frame(id, request, sizeClass(length, PAD_CALL)) : requestFrame(id, request)
}
