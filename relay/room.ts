import { answerSize, ID_SIZE, MAX_PLAINTEXT, PAD_B, type Request } from '../src/wire/index.ts'

/** Everything in the answer to a poll beside its envelopes, and the length in front of each of them. */
const AROUND = 8
const LENGTH = 3

/**
 * How many envelopes an answer may carry: it stays in the size that the request asks for, or grows once, to the size that
 * its first envelope needs.
 */
export class Room {
  private length: number
  private limit: number
  private isEmpty = true

  constructor(private readonly request: Request, around = AROUND) {
    this.length = around
    const asked = answerSize(request, 0)
    // The smallest size is what a request gets that asks for none.
    this.limit = asked > PAD_B[0]! ? asked : MAX_PLAINTEXT
  }

  takes(size: number): boolean {
    const length = this.length + LENGTH + size
    if (this.isEmpty) this.limit = Math.max(this.limit, answerSize(this.request, length))
    if (ID_SIZE + length > this.limit) return false
    this.isEmpty = false
    this.length = length
    return true
  }
}
