/** Each relay says on each socket what it is and what it can do. Mailbox polls wait for the answer. */
import { CLIENT_VERSION } from '../base/version.ts'
import { req_version, resp_version, type RelayVersion } from '../core/index.ts'
import { CAPABILITY } from '../wire/index.ts'
import { signal } from '../base/signal.ts'
import { HOUR_MS } from '../base/time.ts'
import { ports } from './ports.ts'
import { relayOffers, relays } from './relays.ts'
import { shellEngine } from './shell.ts'
import type { RelayEntry } from './types.ts'
import { world } from './world.ts'

/** How a relay counts its clients: 1 is the web. */
const WEB = 1
const NUP_VERSION_POLL_MS = 2 * HOUR_MS
const NUP_VERSION_JITTER = 0.2

/** What a relay is, and which release of the shells it has. */
export const versionHeard = signal<RelayVersion>()
/** All were asked anew: their answers are on the way. */
export const versionsAsked = signal()

/** A client that is never closed asks again now and then, at no hour that could be foreseen. */
export function nupScheduleVersionPoll(): void {
  world.after(NUP_VERSION_POLL_MS * (1 + NUP_VERSION_JITTER * (2 * world.random() - 1)), () => {
    for (const relay of relays) void nupPollVersion(relay)
    versionsAsked.emit()
    nupScheduleVersionPoll()
  })
}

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
    shellEngine()?.log('relver', `${relay.url} v${version.ver || '?'} seq${version.rel_seq}${version.cap_release ? ' rel' : ''}`)
    versionHeard.emit(version)
  } catch {
    // An unanswered question leaves the version unknown.
  } finally {
    if (channel.gen === gen) relay.verTriedGen = gen
  }
}
