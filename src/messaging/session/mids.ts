/** Message ids: the same through every resend of a text, so that the peer shows it once. */
import { hex } from '../../base/bytes.ts'
import type { Hex } from '../../state/types.ts'

const MID = /^[0-9a-f]{16}$/

export const newMid = (): Hex => hex(crypto.getRandomValues(new Uint8Array(8)))
export const isMid = (text: unknown): text is Hex => typeof text === 'string' && MID.test(text)
