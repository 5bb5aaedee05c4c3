import type { Request, RequestOf, Response } from '../src/wire/index.ts'
import type { Client } from './client.ts'
import type { Price } from './shares.ts'

/** Nothing for a request that is never answered. */
export type Answer = Response | undefined

/** How a relay answers one kind of request, and what that costs. */
export interface Handler<R extends Request> {
  /**
   * What the request takes beside itself, `LITTLE` where that is nothing. It is paid before `answer` is called; what only turns
   * out there is paid there, by `client.pays`, and also before the work.
   */
  price: Price | ((request: R) => Price)
  /** Only on connections that name an account, or only on those that said that they never will. Missing: on both. */
  only?: 'identity' | 'anonymous'
  /** It may wait for others: what this client asks next is not held up by it. */
  isApart?: true
  answer(request: R, client: Client, requestId: number): Answer | Promise<Answer>
}

/** Each part of a relay offers the handlers of its own requests; together they must be one for every kind. */
export type Handlers<K extends Request['kind']> = { readonly [Kind in K]: Handler<RequestOf<Kind>> }
