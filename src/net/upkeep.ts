/**
 * What happens when a channel of a relay comes up. The identity channel brings the relay's copy of the own prekeys in
 * order, the anonymous one the own queues, and both let waiting mail through. Each looks after its half alone: a blip on
 * one never stalls the other.
 */
import { req_hello } from '../core/index.ts'
import { amSecondary, lookAtJobs } from '../vault/index.ts'
import { ports } from './ports.ts'
import { accountDurable, isStillHere, makeNewKeys, maybeRotateSpk, maybeTopUp, ownsPrekeys, publish } from './prekeys.ts'
import { pollQueues, qregArm, registerQueues } from './queues.ts'
import { relayNoteGood } from './history.ts'
import { relays } from './relays.ts'
import { updateStatus } from './status.ts'
import type { RelayChannel, RelayEntry } from './types.ts'
import { nupPollVersion } from './version.ts'
import { within } from './world.ts'

const VERSION_WAIT_MS = 3000

/** For every channel that connected or reconnected, except a call's own. Starts the upkeep and waits for nothing. */
export function onChannelUp(channel: RelayChannel): void {
  const relay = channel.relay as RelayEntry | undefined
  if (!relay) return
  relayNoteGood(relay)
  if (channel === relay.idCh) {
    ports.messaging.fcBackoffClear()
    void registerId(relay)
  } else if (channel === relay.anonCh) {
    void registerAnon(relay)
    ports.calls.callChannelUp(channel)
  }
}

/** Only the writer's: a read-only tab publishes nothing, nor does a device whose account has moved. */
export async function registerId(relay: RelayEntry): Promise<void> {
  if (!ownsPrekeys()) return
  await once(relay, 'regIdInFlight', relay.idCh, async () => {
    await makeNewKeys()
    // Before anything of an older copy gets among the keys of the device that has the account now.
    if (!await isStillHere(relay)) return
    const account = await accountDurable('prekey')
    relay.pubPending = !account
    if (!account || !await publish(relay, account)) return
    updateStatus()
    await ports.messaging.pollIdentity()
    await maybeTopUp(relay)
    await maybeRotateSpk()
    await ports.messaging.flushOutbox()
  })
}

/** Now and then, for every relay: its one-time keys are counted, and a registration that failed is taken up. */
export function tendKeys(): void {
  for (const relay of relays) void (relay.pubPending ? registerId(relay) : maybeTopUp(relay))
}

async function registerAnon(relay: RelayEntry): Promise<void> {
  const { anonCh } = relay
  await once(relay, 'regAnonInFlight', anonCh, async (current) => {
    // The first request on this socket: from now on the relay refuses everything here that names an account.
    await anonCh.rpc(req_hello(true))
    await within(nupPollVersion(relay), VERSION_WAIT_MS)
    if (!current()) return
    lookAtJobs()
    ports.features.mediaReachable()
    await registerQueues(relay)
    qregArm(relay)
    await ports.features.qrevokeRetry(relay)
    await ports.messaging.flushOutbox()
    await ports.messaging.pollSessions()
    await pollQueues()
    await ports.messaging.broadcastPresence()
    // Behind the mail, so that channel requests never crowd it. It also saves, which a read-only tab must not.
    if (!amSecondary()) ports.features.beaconOpenChannel()
  })
}

/**
 * One run for each socket. A relay that came back on a new one gets a new run, even while the old one still waits for
 * slow mail elsewhere: a restarted relay has forgotten what the old socket told it.
 */
async function once(
  relay: RelayEntry, mark: 'regIdInFlight' | 'regAnonInFlight', channel: RelayChannel,
  work: (current: () => boolean) => Promise<void>,
): Promise<void> {
  const { gen } = channel
  if (!channel.ready() || relay[mark] === gen) return
  relay[mark] = gen
  try {
    await work(() => channel.gen === gen)
  } catch {
    // A failed step ends the run; the next connect begins a new one.
  } finally {
    if (relay[mark] === gen) relay[mark] = null
  }
}
