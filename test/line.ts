/** What a relay, or whoever watches the line to it, sees of a page: how much leaves when, and where to. */
import type { Page } from 'playwright-core'

interface Sent {
  to: string
  bytes: number
  at: number
}
const SPAN_MS = 5000
/** All else that a client sends comes far more seldom than sound. */
const OFTEN = 5

/** Before the page runs. */
export function noteSent(): void {
  const sent: Sent[] = []
  Object.assign(window, { sent })
  const real = WebSocket.prototype.send
  WebSocket.prototype.send = function (data) {
    sent.push({ to: this.url, bytes: (data as ArrayBufferView).byteLength, at: performance.now() })
    real.call(this, data)
  }
}

/** The steady stream of the last seconds. */
export async function streamOf(page: Page): Promise<{ to: string; sizes: number[]; perSecond: number }> {
  const sent = await page.evaluate((span) => (window as unknown as { sent: Sent[] }).sent.filter(({ at }) => at > performance.now() - span), SPAN_MS)
  const often = (SPAN_MS * OFTEN) / 1000
  const steady = sent.filter(({ to, bytes }) => sent.filter((one) => one.to === to && one.bytes === bytes).length > often)
  return { to: steady[0]?.to ?? '', sizes: [...new Set(steady.map(({ bytes }) => bytes))], perSecond: (steady.length * 1000) / SPAN_MS }
}
