/** Answers any request by the handler of its kind, once its price is paid. */
import { answerSize, MAIL_REFUSAL, REFUSAL, type Request, type Response } from '../src/wire/index.ts'
import type { Client } from './client.ts'
import type { Answer, Handler, Handlers } from './handlers.ts'
import type { Good } from './shares.ts'
import { refusal } from './refusal.ts'

/** Answers up to this size count as questions alone. */
export const SMALL_ANSWER = 16_384

export class Answers {
  constructor(private readonly handlers: Handlers<Request['kind']>) {}

  isApart(request: Request): boolean {
    return this.handlers[request.kind].isApart === true
  }

  to(request: Request, client: Client, requestId: number): Answer | Promise<Answer> {
    const { only, price, answer } = this.handlers[request.kind] as Handler<Request>
    if (only === 'identity' && client.anonymous) return refusal(REFUSAL.identityOnly)
    if (only === 'anonymous' && !client.anonymous) return refusal(REFUSAL.anonymousOnly)
    const large = answerSize(request, 0)
    const lacking = client.lacks(typeof price === 'function' ? price(request) : price) ?? (large > SMALL_ANSWER ? client.lacks({ 'read byte': large }) : undefined)
    return lacking ? tooDear(request, lacking) : answer(request, client, requestId)
  }
}

/** What a sender hears whose share is used up. Mail is refused in its own form: a plain error says that there is none here. */
export function tooDear(request: Request, lacking: Good | 'request'): Response {
  if (request.kind !== 'Mail') return refusal(lacking === 'request' || lacking === 'bundle' ? REFUSAL.rateLimited : REFUSAL.busy)
  return { kind: 'Mail', mail: { kind: 'Refused', code: lacking === 'read byte' && request.mail.kind === 'Read' ? MAIL_REFUSAL.share : MAIL_REFUSAL.busy } }
}
