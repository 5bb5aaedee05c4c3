/**
 * The encrypted channel between a client and a relay: Noise_NK_25519_ChaChaPoly_SHA256. The client knows the relay's
 * static key beforehand and has none itself, so the handshake names no account.
 *
 *   client → relay   ephemeral key 32, tag 16     agreed: client's ephemeral with the relay's static key
 *   relay → client   ephemeral key 32, tag 16     agreed: both ephemeral keys
 *   then             one message a frame, 16 bytes longer than its plaintext, counted in each direction
 */
import { enc, exactly, gConcat, NOTHING } from '../base/bytes.ts'
import { aeadSeal, aeadTryOpen, hkdfSha256, randomBytes, sha256, x25519, x25519Public } from './binding.ts'
import { CoreObject } from './objects.ts'

/** Exactly as long as a digest, so it stands for its own hash. */
const PROTOCOL = enc('Noise_NK_25519_ChaChaPoly_SHA256')
const PROLOGUE = enc('Zelna/v1/relay')

/** Written anew for every message: four zero bytes, then its number, least significant byte first. */
const nonce = new Uint8Array(12)
const nonceView = new DataView(nonce.buffer)

/** One direction of a channel. The first message that does not open ends it: one was lost, moved or forged. */
class Direction {
  #key: Uint8Array | undefined
  #count = 0

  constructor(key: Uint8Array) {
    this.#key = key
  }

  seal(plaintext: Uint8Array, data: Uint8Array = NOTHING): Uint8Array {
    return aeadSeal(this.#open(), this.#next(), plaintext, data)
  }

  open(message: Uint8Array, data: Uint8Array = NOTHING): Uint8Array {
    const plaintext = aeadTryOpen(this.#open(), this.#next(), message, data)
    if (plaintext) return plaintext
    this.end()
    throw new Error('message does not open')
  }

  end(): void {
    this.#key?.fill(0)
    this.#key = undefined
  }

  #open(): Uint8Array {
    if (!this.#key) throw new Error('channel is not open')
    return this.#key
  }

  #next(): Uint8Array {
    nonceView.setUint32(4, this.#count, true)
    nonceView.setUint32(8, Math.floor(this.#count / 2 ** 32), true)
    this.#count++
    return nonce
  }
}

/** What both sides have seen and agreed on so far. A tag that opens proves that it is the same on both. */
class Transcript {
  #seen: Uint8Array
  #chain: Uint8Array = PROTOCOL.slice()

  constructor(relayKey: Uint8Array) {
    this.#seen = sha256(sha256(PROTOCOL, PROLOGUE), relayKey)
  }

  write(ephemeral: Uint8Array, agreed: Uint8Array): Uint8Array {
    const key = this.#mix(ephemeral, agreed)
    const tag = key.seal(NOTHING, this.#seen)
    key.end()
    this.#see(tag)
    return gConcat(ephemeral, tag)
  }

  read(message: Uint8Array, agreed: Uint8Array): void {
    const tag = message.subarray(32)
    const key = this.#mix(message.subarray(0, 32), agreed)
    key.open(tag, this.#seen)
    key.end()
    this.#see(tag)
  }

  /** From the client to the relay, and back. */
  split(): [Direction, Direction] {
    const [toRelay, toClient] = this.#derive(NOTHING)
    this.#chain.fill(0)
    return [new Direction(toRelay), new Direction(toClient)]
  }

  #mix(ephemeral: Uint8Array, agreed: Uint8Array): Direction {
    this.#see(ephemeral)
    const [chain, key] = this.#derive(agreed)
    agreed.fill(0)
    this.#chain.fill(0)
    this.#chain = chain
    return new Direction(key)
  }

  #derive(secret: Uint8Array): [Uint8Array, Uint8Array] {
    const both = hkdfSha256(secret, this.#chain, NOTHING, 64)
    const halves: [Uint8Array, Uint8Array] = [both.slice(0, 32), both.slice(32)]
    both.fill(0)
    return halves
  }

  #see(bytes: Uint8Array): void {
    this.#seen = sha256(this.#seen, bytes)
  }
}

/** One end of a finished handshake. What `encrypt` gives must be sent in that order, and received in that order. */
export class NoiseChannel {
  readonly #send: Direction
  readonly #receive: Direction

  constructor(send: Direction, receive: Direction) {
    this.#send = send
    this.#receive = receive
  }

  encrypt(plaintext: Uint8Array): Uint8Array {
    return this.#send.seal(plaintext)
  }

  /** After the first failure nothing opens any more: the connection is to be ended. */
  decrypt(message: Uint8Array): Uint8Array {
    return this.#receive.open(message)
  }

  free(): void {
    this.#send.end()
    this.#receive.end()
  }
}

/** The client's end, for the life of one socket. */
export class NoiseSession extends CoreObject {
  readonly #transcript: Transcript
  readonly #message: Uint8Array
  /** Of the own ephemeral key, until the relay's answer was tried. */
  #secret: Uint8Array | undefined
  #channel: NoiseChannel | undefined

  /** `chance` is for published vectors only. */
  constructor(serverPub: Uint8Array, chance = randomBytes(32)) {
    super('NoiseSession')
    try {
      this.#transcript = new Transcript(exactly(serverPub, 32, 'relay key'))
      this.#message = this.#transcript.write(x25519Public(chance), x25519(chance, serverPub))
      this.#secret = chance
    } catch (error) {
      this.free()
      throw error
    }
  }

  get ready(): boolean {
    return !!this.#channel
  }

  handshake_write(): Uint8Array {
    this.alive()
    return this.#message.slice()
  }

  /** One try: after a false answer the session stays useless. */
  handshake_read(message: Uint8Array): void {
    this.alive()
    const secret = this.#secret
    if (!secret) throw new Error('handshake is over')
    this.#secret = undefined
    try {
      exactly(message, 48, 'answer')
      this.#transcript.read(message, x25519(secret, message.subarray(0, 32)))
      const [toRelay, toClient] = this.#transcript.split()
      this.#channel = new NoiseChannel(toRelay, toClient)
    } finally {
      secret.fill(0)
    }
  }

  encrypt(plaintext: Uint8Array): Uint8Array {
    return this.#open().encrypt(plaintext)
  }

  decrypt(frame: Uint8Array): Uint8Array {
    return this.#open().decrypt(frame)
  }

  protected release(): void {
    this.#secret?.fill(0)
    this.#channel?.free()
    this.#channel = undefined
  }

  #open(): NoiseChannel {
    this.alive()
    if (!this.#channel) throw new Error('handshake is not complete')
    return this.#channel
  }
}

/** The relay's end: reads a client's first message and answers it. Fails for a client that expects another relay. */
export function acceptNoise(
  relay: { secret: Uint8Array; publicKey: Uint8Array }, message: Uint8Array, chance = randomBytes(32),
): { answer: Uint8Array; channel: NoiseChannel } {
  const client = exactly(message, 48, 'first message').subarray(0, 32)
  const transcript = new Transcript(relay.publicKey)
  transcript.read(message, x25519(relay.secret, client))
  const answer = transcript.write(x25519Public(chance), x25519(chance, client))
  chance.fill(0)
  const [toRelay, toClient] = transcript.split()
  return { answer, channel: new NoiseChannel(toClient, toRelay) }
}
