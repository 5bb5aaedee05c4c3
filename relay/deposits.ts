/**
 * Session mailboxes of the first form, for clients whose core knows no mail. A client lays each envelope at several relays and
 * asks all of them, so nothing of it is passed on.
 */
import { bytesEq } from '../src/base/bytes.ts'
import { ed25519Verify, sha256 } from '../src/core/index.ts'
import {
  BOX_SIZE, boxOf, dayOf, envelopeId, FETCH_ENTRY_SIZE, fetchStatement, mailboxId, readFetchEntry, REFUSAL, type RequestOf, type Response,
} from '../src/wire/index.ts'
import { Boxes } from './boxes.ts'
import type { Client } from './client.ts'
import type { Handlers } from './handlers.ts'
import { isNamedBefore } from './mail.ts'
import { refusal } from './refusal.ts'
import { Serving } from './serving.ts'
import type { Setting } from './setting.ts'
import { CHECK, LITTLE } from './shares.ts'
import type { Handle } from './shelf.ts'

const MAX_DAYS = 365
/** Each frame has a mailbox of its own, but for those of very old sessions. */
const MAX_PER_MAILBOX = 1024
const MAX_PER_ANSWER = 128

const OK: Response = { kind: 'Ok' }
const NO_MARK = new Uint8Array(16)

type Fetch = RequestOf<'FetchManyProof' | 'FetchManyProofAck'>

export class Deposits {
  private constructor(private readonly setting: Setting, private readonly boxes: Boxes) {}

  static async open(setting: Setting): Promise<Deposits> {
    return new Deposits(setting, await Boxes.open(setting.mail, 's', setting.seed))
  }

  get bytes(): number {
    return this.boxes.shelf.bytes
  }

  readonly handlers: Handlers<'Deposit' | 'FetchManyProof' | 'FetchManyProofAck'> = {
    // Nobody signs an envelope of this form: it pays for its bytes, and a poll for the mailboxes that hold something.
    Deposit: { price: LITTLE, answer: (request, client) => this.deposit(request, client) },
    FetchManyProof: { price: LITTLE, answer: (request, client, requestId) => this.fetch(request, client, requestId) },
    FetchManyProofAck: { price: LITTLE, answer: (request, client, requestId) => this.fetch(request, client, requestId) },
  }

  expire(): Promise<void> {
    return this.boxes.expire(this.today())
  }

  private async deposit({ inbox, days, envelope }: RequestOf<'Deposit'>, client: Client): Promise<Response> {
    // Cover, and what goes to a retired inbox, is taken and dropped.
    if (inbox || !days) return OK
    const [box, id, day] = [boxOf(envelope), envelopeId(envelope, sha256), this.today()]
    const { shelf } = this.boxes
    if (shelf.find(box, id)) return OK
    if (shelf.measure(box).count >= MAX_PER_MAILBOX) return refusal('this mailbox has no room')
    if (!client.pays({ 'unsigned byte': envelope.length, 'stored byte': envelope.length })) return refusal(REFUSAL.busy)
    await this.boxes.put({ box, id, bytes: envelope, day, until: day + Math.min(days, MAX_DAYS), mark: NO_MARK })
    this.setting.ring(envelope)
    return OK
  }

  /** In the order asked for. What leaves is gone; a client that acknowledges gets it again if the connection dies first. */
  private fetch(request: Fetch, client: Client, requestId: number): Response {
    const acknowledges = request.kind === 'FetchManyProofAck'
    if (acknowledges) client.received(requestId, request.receivedUpTo)
    const { entries } = request
    const serving = new Serving(this.boxes, request, MAX_PER_ANSWER)
    for (let i = 0; i * FETCH_ENTRY_SIZE < entries.length && !serving.isFull; i++) {
      const box = entries.subarray(i * FETCH_ENTRY_SIZE, i * FETCH_ENTRY_SIZE + BOX_SIZE)
      const waiting = isNamedBefore(entries, i) ? [] : this.offered(box, client)
      if (!waiting.length) continue
      // Whoever shows one false proof gets nothing more: that is one check, however many mailboxes he names.
      if (!client.pays(CHECK) || !this.proves(readFetchEntry(entries, i))) break
      serving.add(waiting)
    }
    const { envelopes, taken } = serving
    if (acknowledges) client.lend(requestId, taken, this.letGo)
    else this.letGo(taken)
    return { kind: 'Envelopes', envelopes, deferred: new Uint8Array(0), held: new Uint8Array(0) }
  }

  private readonly letGo = (handles: readonly Handle[]): void => void this.boxes.remove(handles)

  private offered(box: Uint8Array, client: Client): Handle[] {
    const { shelf } = this.boxes
    return shelf.of(box).filter((handle) => !client.isLent(handle, this.letGo) && shelf.labelOf(handle).until > this.today())
  }

  private proves({ id, key, signature }: ReturnType<typeof readFetchEntry>): boolean {
    return bytesEq(mailboxId(key, sha256), id) && ed25519Verify(key, signature, fetchStatement(id, this.setting.relayKey))
  }

  private today(): number {
    return dayOf(this.setting.clock())
  }
}
