/** Each relay says on each socket what it is and what it can do. Mailbox polls wait for the answer. */
import { CLIENT_VERSION } from '../base/version.ts'
import { req_version, resp_version } from '../core/index.ts'
import { CAPABILITY } from '../wire/index.ts'
import { ports } from './ports.ts'
import { relayOffers } from './relays.ts'
import { shellEngine } from './shell.ts'
import type { RelayEntry } from './types.ts'

/** How a relay counts its clients: 1 is the web. */
const WEB = 1

/** Never fails. Whatever the relay says, afterwards the exchange on this socket is settled. */
export async function nupPollVersion(relay: RelayEntry): Promise<void> {
  const channel = relay.anonCh
  if (!channel.ready()) return
  const gen = relay._verKick = channel.gen
  try {
    const version = resp_version(await channel.rpc(req_version(CLIENT_VERSION, shellEngine()?.platform ?? WEB)))
    if (!version) return
    relay.relVer = version
    relay.relVerGen = gen
    if (channel.gen === gen && relayOffers(relay, CAPABILITY.fetchAck)) channel.ackGen = gen
    ports.features.nsMaybeBoot()
    ports.features.nupMaybeNewer(version)
  } catch {
    // An unanswered question leaves the version unknown.
  } finally {
    if (channel.gen === gen) relay.verTriedGen = gen
  }
}
