/**
 * A stand-in for the notifier, the outside service between relays and the push services of browsers. Clients tell it by
 * which address each of their wake tags reaches them; relays, which tag has mail.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface Subscription {
  wake_tag: string
  endpoint: string
  p256dh?: string
  auth?: string
}

export interface Notifier {
  /** What a page's configuration names; clients add `/sub`. */
  readonly url: string
  /** What a relay is started with. */
  readonly wake: string
  readonly subscriptions: readonly Subscription[]
  /** Addresses that would have been pushed to, in their order; a tag that nobody subscribed for stands for itself. */
  readonly rung: readonly string[]
  end(): void
}

/** Pages come from another origin. */
const OPEN = { 'access-control-allow-origin': '*', 'access-control-allow-headers': 'content-type' }

export async function openNotifier(): Promise<Notifier> {
  const subscriptions: Subscription[] = []
  const rung: string[] = []
  const server = createServer(async (request, response) => {
    let body = ''
    for await (const part of request) body += part
    if (request.method === 'POST' && request.url === '/sub') subscriptions.push(JSON.parse(body) as Subscription)
    if (request.method === 'POST' && request.url === '/wake') {
      const endpoints = subscriptions.filter(({ wake_tag }) => wake_tag === body).map(({ endpoint }) => endpoint)
      rung.push(...(endpoints.length ? endpoints : [body]))
    }
    response.writeHead(204, OPEN).end()
  })
  await new Promise<void>((resolve) => { server.listen(0, '127.0.0.1', resolve) })
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { url, wake: `${url}/wake`, subscriptions, rung, end: () => server.close() }
}
