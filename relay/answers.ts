/** Who answers what. Everything that a request may ask stands in this one table. */
import { CAPABILITY, REFUSAL, type Request, type Response } from '../src/wire/index.ts'
import type { Client } from './client.ts'
import type { Mail } from './mail.ts'
import type { Prekeys } from './prekeys.ts'
import type { Queues } from './queues.ts'
import { refusal } from './refusal.ts'

export type Answer = Response | undefined

export interface About {
  version: { major: number; minor: number; patch: number }
  /** First 8 bytes of a digest over the program. */
  build: Uint8Array
}

/** The same for as long as the process runs: clients bind what they may ask to what was said on their connection. */
const CAPABILITIES = CAPABILITY.fetchAck

/** What an older relay says to a request it has never heard of. Clients go elsewhere, or do without. */
const UNKNOWN = refusal(REFUSAL.badRequest)
const OK: Response = { kind: 'Ok' }

export class Answers {
  constructor(
    private readonly about: About, private readonly prekeys: Prekeys,
    private readonly queues: Queues, private readonly mail: Mail,
  ) {}

  /** Nothing for a request that is never answered. */
  to(request: Request, client: Client, requestId: number): Answer | Promise<Answer> {
    if (client.anonymous && namesAccount(request)) return refusal(REFUSAL.identityOnly)
    switch (request.kind) {
      case 'Hello':
        client.anonymous ||= request.anonymous
        return OK
      case 'Version': return { kind: 'Version', ...this.about, capabilities: CAPABILITIES }

      case 'PublishBundle': return this.prekeys.publish(request, client)
      case 'FetchBundle': return this.prekeys.fetch(request.account, client)
      case 'PrekeyCount': return this.prekeys.count(request.account)
      case 'BundleInfo': return this.prekeys.info(request, client)
      case 'ReplaceOneTime': return this.prekeys.replace(request, client)
      case 'FetchInbox': return this.prekeys.inbox(request, client)

      case 'RegisterQueue': return this.queues.register(request, client)
      case 'RegisterWake': return this.queues.registerWake(request, client)
      case 'DeleteQueue': return this.queues.delete(request, client)
      case 'DepositQueue': return this.queues.deposit(request, client)
      case 'FetchQueue':
      case 'FetchQueueAck': return this.queues.fetch(request, client, requestId)

      case 'Mail': return this.answerMail(request, client)

      // Cover, and what goes to a retired inbox, is taken and dropped. Mailboxes of the first form are not kept here.
      case 'Deposit': return request.inbox || !request.days ? OK : UNKNOWN
      case 'FetchMany':
      case 'FetchManyProof':
      case 'FetchManyProofAck': return UNKNOWN

      case 'CallAttach': return refusal('not yet supported')
      case 'CallBridge': return UNKNOWN
      case 'CallClose': return OK
      case 'CallFrame': return undefined

      case 'DepositFeed':
      case 'FetchFeed':
      case 'FeedBeacon':
      case 'FeedStats':
      case 'PurgeFeed':
      case 'Watch':
      case 'ReleaseManifest':
      case 'ReleaseChunk':
      case 'Names':
      case 'Stem': return UNKNOWN
      default: return request satisfies never
    }
  }

  private answerMail(request: Extract<Request, { kind: 'Mail' }>, client: Client): Answer | Promise<Answer> {
    const mail = this.mail.answer(request, client)
    return mail instanceof Promise ? mail.then((mail) => ({ kind: 'Mail', mail })) : { kind: 'Mail', mail }
  }
}

/** Looking up a peer's base is all that an anonymous connection may do with an account. */
function namesAccount(request: Request): boolean {
  switch (request.kind) {
    case 'PublishBundle':
    case 'FetchBundle':
    case 'PrekeyCount':
    case 'ReplaceOneTime':
    case 'FetchInbox': return true
    case 'BundleInfo': return request.signature !== undefined
    default: return false
  }
}
