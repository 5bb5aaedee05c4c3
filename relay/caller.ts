/** A bare client for tests and measurements: it speaks the wire and keeps no account. The relay itself never uses it. */
import { gConcat, unhex } from '../src/base/bytes.ts'
import { ed25519Public, ed25519Sign, grind, randomBytes, sha256 } from '../src/core/binding.ts'
import {
  agreementStatement, CALL_WORK_BITS, callWork, conduitId, conduitToken, FEED_WORK_BITS, feedId, feedItemId, feedWork, fetchStatement, fileMailId,
  headStatement, mailboxId, mailId, prekeyStatement, QUEUE_WORK_BITS, queueId, queueWork, readerTag, relayId, signedPart, writeEnvV2, writeFeedItem,
  writeFetchEntry, type MailAnswer, type OneTimeKey, type Request, type RequestOf,
} from '../src/wire/index.ts'
import type { RelaySocket } from './direct.ts'
import { Line } from './links/line.ts'

export { dial } from './links/line.ts'

export const keyOf = (line: string): Uint8Array => unhex(/key=([0-9a-f]{64})/.exec(line)![1]!)

export class Caller extends Line {
  static connect(socket: RelaySocket, relayKey: Uint8Array): Promise<Caller> {
    return new Caller(socket, relayKey).opened
  }

  /** In a test it is a fault that has to show. */
  protected override fail(error: unknown): void {
    throw error
  }

  async mail(mail: RequestOf<'Mail'>['mail']): Promise<MailAnswer> {
    const response = await this.ask({ kind: 'Mail', mail })
    if (response.kind !== 'Mail') throw new Error(`expected a mail answer, got ${JSON.stringify(response)}`)
    return response.mail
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

  deposit(text: Uint8Array, { token = this.token, withWork = false, bits = 0 } = {}): Request {
    const envelope = gConcat(this.id, text)
    const least = bits || (withWork ? QUEUE_WORK_BITS : 0)
    const work = least ? grind(queueWork(envelope, sha256), least, 0, 2 ** 26) : undefined
    return { kind: 'DepositQueue', token, work, envelope }
  }

  private signed(request: Parameters<typeof signedPart>[0]): Request {
    return { ...request, signature: this.sign(signedPart(request, this.relayKey)) } as Request
  }
}

/** A session mailbox of the first form. */
export class TestFirstBox extends Signer {
  readonly id: Uint8Array = mailboxId(this.key, sha256)

  /** The proof of the right to empty it at one relay. */
  entry(relayKey: Uint8Array): Uint8Array {
    return writeFetchEntry({ id: this.id, key: this.key, signature: this.sign(fetchStatement(this.id, relayKey)) })
  }
}

export class TestMailbox extends TestFirstBox {
  override readonly id = mailId(this.key, sha256)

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


/** A channel, whose items link to each other as its owner's client makes them. */
export class TestFeed extends Signer {
  readonly id = feedId(this.key, sha256)
  private readonly work = grind(feedWork(this.key), FEED_WORK_BITS, 0, 2 ** 26)
  private next = 0
  private previous: Uint8Array = new Uint8Array(16)

  post(content: Uint8Array, time = Math.floor(Date.now() / 1000)): RequestOf<'DepositFeed'> {
    const index = this.next++
    const item = writeFeedItem({ index, previous: this.previous, sealed: content }, (statement) => this.sign(statement))
    this.previous = feedItemId(this.key, item, sha256)
    return { kind: 'DepositFeed', key: this.key, work: this.work, head: { time, signature: this.sign(headStatement(index, time)) }, item }
  }

  purge(epoch: number): RequestOf<'PurgeFeed'> {
    const request = { kind: 'PurgeFeed', key: this.key, epoch } as const
    return { ...request, signature: this.sign(signedPart(request)) }
  }
}

/** Both sides of a call. */
export class TestCall {
  private readonly tokens = { creator: randomBytes(16), joiner: randomBytes(16) }
  private readonly hashes = { creator: conduitToken(this.tokens.creator, sha256), joiner: conduitToken(this.tokens.joiner, sha256) }
  readonly id = conduitId(this.hashes.creator, this.hashes.joiner, sha256)

  attach(role: 'creator' | 'joiner'): RequestOf<'CallAttach'> {
    const token = this.tokens[role]
    const work = role === 'creator' ? grind(callWork(this.id, token), CALL_WORK_BITS, 0, 2 ** 24) : undefined
    return { kind: 'CallAttach', conduit: this.id, token, otherTokenHash: this.hashes[role === 'creator' ? 'joiner' : 'creator'], work }
  }

  bridge(role: 'creator' | 'joiner', otherRelay: Uint8Array): RequestOf<'CallBridge'> {
    return { ...this.attach(role), kind: 'CallBridge', peerRelay: relayId(otherRelay) }
  }
}
