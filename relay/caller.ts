/** A bare client for tests and measurements: it speaks the wire and keeps no account. The relay itself never uses it. */
import { WebSocket } from 'ws'
import { gConcat, unhex } from '../src/base/bytes.ts'
import { ed25519Public, ed25519Sign, grind, randomBytes, sha256 } from '../src/core/binding.ts'
import { NoiseSession } from '../src/core/noise.ts'
import {
  agreementStatement, decodeResponse, encodeRequest, fetchStatement, fileMailId, frame, ID_SIZE, mailId, prekeyStatement, QUEUE_WORK_BITS,
  queueId, queueWork, readerTag, requestSizes, signedPart, sizeClass, writeEnvV2, writeFetchEntry, type MailAnswer, type OneTimeKey,
  type Request, type RequestOf, type Response,
} from '../src/wire/index.ts'
import type { RelaySocket } from './direct.ts'

export const keyOf = (line: string): Uint8Array => unhex(/key=([0-9a-f]{64})/.exec(line)![1]!)

const LOOPBACK = '127.0.0.1'

/** Opens a socket to a relay's line, also for host names that only a browser resolves. */
export function dial(line: string, headers: Record<string, string> = {}): RelaySocket {
  const socket = new WebSocket(line, {
    perMessageDeflate: false, headers,
    lookup: (_name, { all }, found) => (all ? found(null, [{ address: LOOPBACK, family: 4 }]) : found(null, LOOPBACK, 4)),
  })
  socket.binaryType = 'arraybuffer'
  return socket as unknown as RelaySocket
}

export class Caller {
  private readonly waiting = new Map<number, { resolve(response: Uint8Array): void; reject(error: Error): void }>()
  nextId = 1
  /** Bytes of the last frame from the relay, padding included. */
  lastFrame = 0
  isOpen = true

  private constructor(readonly socket: RelaySocket, private readonly noise: NoiseSession) {}

  static async connect(socket: RelaySocket, relayKey: Uint8Array): Promise<Caller> {
    const noise = new NoiseSession(relayKey)
    const caller = new Caller(socket, noise)
    await new Promise<void>((resolve, reject) => {
      socket.onopen = () => socket.send(noise.handshake_write())
      socket.onerror = () => reject(new Error('no connection'))
      socket.onclose = () => {
        caller.isOpen = false
        noise.free()
        reject(new Error('closed'))
        for (const { reject } of caller.waiting.values()) reject(new Error('closed'))
      }
      socket.onmessage = ({ data }) => {
        if (noise.ready) return caller.take(noise.decrypt(new Uint8Array(data)))
        noise.handshake_read(new Uint8Array(data))
        resolve()
      }
    })
    return caller
  }

  /** A request as it stands, or bytes that may be none. */
  async ask(request: Request | Uint8Array): Promise<Response> {
    const id = this.nextId++
    const answer = new Promise<Uint8Array>((resolve, reject) => this.waiting.set(id, { resolve, reject }))
    this.send(id, request)
    return decodeResponse(await answer)
  }

  async mail(mail: RequestOf<'Mail'>['mail']): Promise<MailAnswer> {
    const response = await this.ask({ kind: 'Mail', mail })
    if (response.kind !== 'Mail') throw new Error(`expected a mail answer, got ${JSON.stringify(response)}`)
    return response.mail
  }

  send(id: number, request: Request | Uint8Array): void {
    const bytes = request instanceof Uint8Array ? request : encodeRequest(request)
    this.socket.send(this.noise.encrypt(frame(id, bytes, sizeClass(ID_SIZE + bytes.length, requestSizes(bytes[0]!)))))
  }

  close(): void {
    this.socket.close()
  }

  private take(plaintext: Uint8Array): void {
    this.lastFrame = plaintext.length
    const id = new DataView(plaintext.buffer, plaintext.byteOffset).getUint32(0, true)
    const asked = this.waiting.get(id)
    if (!asked) throw new Error(`answer to request ${id}, which nobody made`)
    this.waiting.delete(id)
    asked.resolve(plaintext.subarray(ID_SIZE))
  }
}

/** Any Ed25519 pair; it proves whatever its key stands for. */
export class Signer {
  readonly seed = randomBytes(32)
  readonly key = ed25519Public(this.seed)

  sign(statement: Uint8Array): Uint8Array {
    return ed25519Sign(this.seed, this.key, statement)
  }
}

export class TestQueue extends Signer {
  readonly id = queueId(this.key, sha256)
  readonly token = randomBytes(16)

  constructor(private readonly relayKey: Uint8Array) {
    super()
  }

  register(requireWork = false): Request {
    return this.signed({ kind: 'RegisterQueue', id: this.id, key: this.key, token: this.token, requireWork })
  }

  delete(): Request {
    return this.signed({ kind: 'DeleteQueue', id: this.id, key: this.key })
  }

  fetch(padTo?: number, receivedUpTo?: number): Request {
    const request = { id: this.id, key: this.key, padTo }
    return receivedUpTo === undefined
      ? this.signed({ kind: 'FetchQueue', ...request })
      : this.signed({ kind: 'FetchQueueAck', receivedUpTo, ...request })
  }

  deposit(text: Uint8Array, { token = this.token, withWork = false } = {}): Request {
    const envelope = gConcat(this.id, text)
    const work = withWork ? grind(queueWork(envelope, sha256), QUEUE_WORK_BITS, 0, 2 ** 24) : undefined
    return { kind: 'DepositQueue', token, work, envelope }
  }

  private signed(request: Parameters<typeof signedPart>[0]): Request {
    return { ...request, signature: this.sign(signedPart(request, this.relayKey)) } as Request
  }
}

export class TestMailbox extends Signer {
  readonly id = mailId(this.key, sha256)

  /** The proof of the right to empty it at one relay. */
  entry(relayKey: Uint8Array): Uint8Array {
    return writeFetchEntry({ id: this.id, key: this.key, signature: this.sign(fetchStatement(this.id, relayKey)) })
  }

  envelope(day: number, text: Uint8Array, ackKey = randomBytes(16)): Uint8Array {
    const ackTag = sha256(ackKey).subarray(0, 16)
    const envelope = gConcat(this.id, text)
    return writeEnvV2({ depositKey: this.key, day, ackTag, envelope }, (statement) => this.sign(statement))
  }
}

/** One mailbox of a file. The key of its readers proves, another one lays. */
export class TestFileBox extends Signer {
  readonly sender = new Signer()
  readonly eraseKey = randomBytes(16)
  private readonly reader = readerTag(this.key, sha256)
  readonly id = fileMailId(this.reader, this.sender.key, sha256)

  entry(relayKey: Uint8Array): Uint8Array {
    return writeFetchEntry({ id: this.id, key: this.key, signature: this.sign(fetchStatement(this.id, relayKey)) })
  }

  envelope(day: number, chunk: Uint8Array): Uint8Array {
    const ackTag = sha256(this.eraseKey).subarray(0, 16)
    const envelope = gConcat(this.id, this.reader, chunk)
    return writeEnvV2({ depositKey: this.sender.key, day, ackTag, envelope }, (statement) => this.sender.sign(statement))
  }

  erase(day: number): RequestOf<'Mail'>['mail'] {
    const tag = sha256(this.eraseKey).subarray(0, 16)
    return { kind: 'Ack', cell: { mailbox: this.id, day, opened: [{ tag, key: this.eraseKey }] } }
  }
}

export class TestAccount extends Signer {
  private readonly agreement = randomBytes(32)

  publish(prekeyId: number, oneTimeIds: readonly number[]): RequestOf<'PublishBundle'> {
    const prekeys = { prekeyId, prekey: sha256(this.key, Uint8Array.of(prekeyId)) }
    const base = {
      identity: this.key,
      agreement: this.agreement, agreementSignature: this.sign(agreementStatement({ agreement: this.agreement })),
      ...prekeys, prekeySignature: this.sign(prekeyStatement(prekeys)),
    }
    const request = { kind: 'PublishBundle', base, oneTime: this.oneTime(oneTimeIds) } as const
    return { ...request, signature: this.sign(signedPart(request, new Uint8Array(0))) }
  }

  oneTime(ids: readonly number[]): OneTimeKey[] {
    return ids.map((id) => ({ id, key: sha256(this.key, Uint8Array.of(id, id >> 8)) }))
  }
}

