/** The phone's network engine behind the road to the relays: no relay is ever dialled past it. */
import { dec } from '../../base/bytes.ts'
import type { ShellEngine } from '../../net/index.ts'
import { chosenTransport, netLogPush } from '../../transport/index.ts'
import { phoneSpecs } from '../network/agreement.ts'
import { link, NT, NT_CAP_EPH } from './link.ts'
import { nativeErrHint, NativeSocket, nativeTargetOf } from './socket.ts'

const ANDROID = 2
/** The engine ends whatever it can't open within 40 s by itself. */
const CONNECT_MS = 45_000
const FETCH_MS = 35_000

export const phoneEngine: ShellEngine = {
  platform: ANDROID,
  secureOnly: true,
  transport: chosenTransport,
  specs: phoneSpecs,
  plainWsBlocked: () => link.ready && !link.diag,
  errorHint: nativeErrHint,
  // Its own settings keep it from going around a proxy.
  exposed: () => false,
  log: netLogPush,
  isolates: () => link.ready && (link.caps & NT_CAP_EPH) !== 0,
  openSocket(relay, ephemeral) {
    if (ephemeral && !phoneEngine.isolates!()) throw new Error('eph transport unavailable')
    const target = nativeTargetOf(relay)
    if (!target) throw new Error('native transport: unsupported relay url')
    // Only a call for help may leave past the overlay, and only outside of it.
    const bypass = relay.sosBypass && target.kind !== 'ygg' && !ephemeral ? { bypass: 'sos' as const } : {}
    return new NativeSocket({ ...target, ...bypass }, ephemeral ? 'eph' : 'main')
  },
  connectMs: () => CONNECT_MS,
  prepare: async () => link.bind(),
  async fetchText(url) {
    const answer = await link.request(NT.FETCH, url, FETCH_MS)
    return answer.ok ? dec(answer.bytes) : null
  },
}
