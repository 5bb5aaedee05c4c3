/**
 * The shell's own checkup asks the page by this name how it stands with its relays, also where nothing else answers any more.
 * Addresses of relays, states and counters: no token, no proxy, nothing that somebody wrote.
 */
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { now } from '../base/time.ts'
import { relays, transportMode, type RelayChannel } from '../net/index.ts'
import { link, nativeTransport } from './engine/link.ts'

const ERROR_MAX = 90
const TOKEN = /([?&]tok=)[0-9a-f]+/i

const stateOf = (channel: RelayChannel) => ({
  r: channel.ready(), w: channel.ws?.readyState ?? -1, rt: channel.retries, g: channel.gen, e: channel.lastError.slice(0, ERROR_MAX),
  via: channel.ws?.via ?? '',
})

function viewport() {
  const { innerHeight, visualViewport, document } = globalThis as Partial<typeof globalThis>
  if (!document) return null
  return {
    ih: innerHeight, vvh: visualViewport?.height ?? -1, vvo: visualViewport?.offsetTop ?? 0,
    css: document.documentElement.style.getPropertyValue('--vvh') || '(unset)',
  }
}

function snapshot() {
  const { ready, b64, caps, pending, socks, sent, recv, policy } = link.figures
  const native = nativeTransport()
  const local = (device.get('zelna_servers') ?? '').split(/[\n,]/).map((line) => line.trim()).filter((line) => /127\.0\.0\.1|localhost/.test(line))
  return {
    origin: globalThis.location?.origin ?? '', mode: transportMode(), native,
    nt: native ? { ready, b64, caps, pending, socks, sent, recv, policy } : null,
    vp: viewport(), t: now(),
    relays: relays.map(({ url, native: target, dial, idCh, anonCh }) => ({
      url, native: !!target, dialTok: /[?&]tok=[0-9a-f]{16,128}(?![0-9a-f])/i.test(dial ?? '') ? 'Y' : 'n',
      id: stateOf(idCh), an: stateOf(anonCh),
    })),
    loops: local.map((line) => line.replace(TOKEN, '$1…')),
  }
}

export function offerCheckup(scope: object = globalThis): void {
  Object.assign(scope, {
    __zelnaYggProbe(): string {
      try {
        return JSON.stringify(snapshot())
      } catch (error) {
        return `PROBE-ERR ${messageOf(error)}`
      }
    },
  })
}
