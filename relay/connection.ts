/**
 * One client from its first message to its last. Whatever it sends, what goes wrong here ends at most this connection.
 */
import { acceptNoise, type NoiseChannel } from '../src/core/index.ts'
import {
  answerSize, decodeRequest, encodeResponse, frame, ID_SIZE, MAIL_REFUSAL, PAD_B, PAD_CALL, PAD_V2, REFUSAL, sizeClass, WireError,
  type Request, type Response,
} from '../src/wire/index.ts'
import { tooDear, type Answers } from './answers.ts'
import type { Client } from './client.ts'
import type { Answer } from './handlers.ts'
import type { Journal } from './journal.ts'
import { refusal } from './refusal.ts'
import type { Share } from './shares.ts'

/** The road to a client: a socket, or an object in the same process. */
export interface Road {
  /** What it returns settles when there is room for more. */
  send(message: Uint8Array): void | Promise<void>
  /** Delivers no further messages until it is told to go on. */
  pause(): void
  resume(): void
  close(): void
}

/** What all connections of a relay share. */
export interface House {
  keys: { secret: Uint8Array; publicKey: Uint8Array }
  answers: Answers
  journal: Journal
  /** Somebody new, whose address has this share; without one only the relay's own limits count. */
  newClient(share?: Share): Client
}

/** Frames of a call are never answered, also when they are wrong, and do not count as requests. */
const CALL_FRAME = 19
/** Messages that may wait while one is worked on. */
const MAX_WAITING = 16
/** Requests that wait for others, while the next are served. */
const MAX_APART = 64

export class Connection {
  private channel: NoiseChannel | undefined
  private waiting: Uint8Array[] | undefined
  private isWorking = false
  private isOver = false
  private apart = 0

  /** Until what was sent has found room. */
  private isFull = false

  constructor(private readonly house: House, private readonly road: Road, private readonly client: Client) {
    client.push = (push) => this.push(push)
    client.end = () => this.end()
  }

  get isReady(): boolean {
    return this.channel !== undefined
  }

  /** Requests are served one at a time, in the order in which they came. */
  receive(message: Uint8Array): void {
    if (this.isOver) return
    if (!this.isWorking) return this.work(message)
    this.waiting ??= []
    if (this.waiting.push(message) === MAX_WAITING) this.road.pause()
  }

  /** The road has ended, or is to end now. */
  end(): void {
    if (this.isOver) return
    this.isOver = true
    this.waiting = undefined
    this.channel?.free()
    this.client.ended()
    this.road.close()
  }

  private work(first: Uint8Array): void {
    for (let message: Uint8Array | undefined = first; message && !this.isOver; message = this.waiting?.shift()) {
      let busy: void | Promise<void>
      try {
        busy = this.channel ? this.serve(this.channel, message) : this.greet(message)
      } catch (error) {
        return this.giveUp(error)
      }
      if (!busy) continue
      this.isWorking = true
      busy.then(() => {
        this.isWorking = false
        const next = this.waiting?.shift()
        if (next) this.work(next)
        else this.rest()
      }).catch((error) => this.giveUp(error))
      return
    }
    this.rest()
  }

  private rest(): void {
    if (!this.waiting || this.isOver) return
    this.waiting = undefined
    this.road.resume()
  }

  private greet(message: Uint8Array): void | Promise<void> {
    try {
      const { answer, channel } = acceptNoise(this.house.keys, message)
      this.channel = channel
      return this.road.send(answer)
    } catch {
      this.refuse('failed handshake')
    }
  }

  private serve(channel: NoiseChannel, message: Uint8Array): void | Promise<void> {
    let plaintext: Uint8Array
    try {
      plaintext = channel.decrypt(message)
    } catch {
      return this.refuse('message does not open')
    }
    if (plaintext.length < ID_SIZE) return this.refuse('short frame')
    const id = new DataView(plaintext.buffer, plaintext.byteOffset).getUint32(0, true)
    if (!id) return this.refuse('request without an id')

    const turn = plaintext[ID_SIZE] === CALL_FRAME || this.client.isRelay ? undefined : this.client.turn()
    // Whoever left meanwhile gets nothing any more that would go when he leaves.
    return turn ? turn.then(() => (this.isOver ? undefined : this.serveNow(channel, id, plaintext))) : this.serveNow(channel, id, plaintext)
  }

  private serveNow(channel: NoiseChannel, id: number, plaintext: Uint8Array): void | Promise<void> {
    const body = plaintext.subarray(ID_SIZE)
    let request: Request | undefined
    let answer: Answer | Promise<Answer>
    try {
      request = decodeRequest(body)
      const isTooFast = body[0] !== CALL_FRAME && !this.client.asks()
      answer = isTooFast ? tooDear(request, 'request') : this.house.answers.to(request, this.client, id)
    } catch (error) {
      answer = this.failure(error, request)
    }
    const give = (answer: Answer) => {
      const busy = answer && body[0] !== CALL_FRAME && !this.isOver ? this.reply(channel, id, request, answer) : undefined
      // It may name an account or a queue; nothing of that stays in memory.
      plaintext.fill(0)
      return busy
    }
    if (!(answer instanceof Promise)) return give(answer)
    const given = answer.catch((error) => this.failure(error, request)).then(give)
    if (!request || !this.house.answers.isApart(request) || this.apart >= MAX_APART) return given
    this.apart++
    given.catch((error) => this.giveUp(error)).finally(() => this.apart--)
  }

  private failure(error: unknown, request: Request | undefined): Answer {
    if (!request && error instanceof WireError) {
      this.house.journal.count('bad request')
      return refusal(REFUSAL.badRequest)
    }
    this.house.journal.trouble(error)
    if (request?.kind === 'Mail') return { kind: 'Mail', mail: { kind: 'Refused', code: MAIL_REFUSAL.busy } }
    return refusal(REFUSAL.busy)
  }

  private reply(
    channel: NoiseChannel, id: number, request: Request | undefined, answer: NonNullable<Answer>,
  ): void | Promise<void> {
    const bytes = encodeResponse(answer)
    const size = request ? answerSize(request, bytes.length) : sizeClass(ID_SIZE + bytes.length, PAD_B)
    const plaintext = frame(id, bytes, size)
    const message = channel.encrypt(plaintext)
    bytes.fill(0)
    plaintext.fill(0)
    return this.road.send(message)
  }

  /** Whoever does not read misses frames of his call; a late one is worth nothing. */
  private push(push: Response): void {
    if (!this.channel || this.isOver || (this.isFull && push.kind === 'ConduitPush')) return
    const bytes = encodeResponse(push)
    const room = this.road.send(this.channel.encrypt(frame(0, bytes, sizeClass(ID_SIZE + bytes.length, push.kind === 'Stem' ? PAD_V2 : PAD_CALL))))
    if (!room) return
    this.isFull = true
    void room.then(() => { this.isFull = false })
  }

  /** Whatever it was, it is this connection's trouble and nobody else's. */
  private giveUp(error: unknown): void {
    this.house.journal.trouble(error)
    this.end()
  }

  private refuse(kind: string): void {
    this.house.journal.count(kind)
    this.end()
  }
}
