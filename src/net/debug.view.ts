/** What the road to the relays shows of itself, and how a script closes, hurries and fills it. */
import { unhex } from '../base/bytes.ts'
import { messageOf } from '../base/errors.ts'
import { orders } from '../base/faults.ts'
import { span } from '../base/time.ts'
import { mail2_cover_deposit, req_bundle_info } from '../core/index.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import type { Hex } from '../state/types.ts'
import { relayBusy } from '../vault/index.ts'
import { startRelayProbe } from './cap.ts'
import { egressLength } from './deposits.ts'
import { borrowing } from './failover.ts'
import { rankAs } from './history.ts'
import { mergeImportedServers } from './merge.ts'
import { bundleHealthLabel, bundleSelfCheck, fetchBundleAny, health, maybeRotateSpk, maybeTopUp, readFacts, rotateNow } from './prekeys.ts'
import { registered } from './queues.ts'
import { clearNetRelays, relayPlan, capOn } from './ranking.ts'
import { anyReady, relays } from './relays.ts'
import { nativePlainWsBlocked, netTransport, netTransportPlatform, shellEngine } from './shell.ts'
import { policyDue, updateStatus } from './status.ts'
import { clocks, primaryHealthy, transportMode, YGG_FAILBACK_MS, YGG_FAILOVER_MS, yggHoldActive } from './transport.ts'
import { classRelay } from './tuning.ts'
import type { BundleFacts } from './types.ts'
import { world } from './world.ts'

const plain = ({ seq, ...facts }: BundleFacts) => ({ ...facts, seq: Number(seq) })

function policyClocks() {
  const { bootAt, everUp, yggDownSince: downSince, primaryUpSince: upSince } = clocks
  return {
    bootAt, everUp, healthy: primaryHealthy(), mode: transportMode(), timer: policyDue > 0, timerAt: policyDue, downSince, upSince,
    now: world.now(), hold: yggHoldActive(world.now()), failoverMs: span(YGG_FAILOVER_MS), failbackMs: span(YGG_FAILBACK_MS),
  }
}

export const open = {
  parked: () => relays.map(({ url, idCh, anonCh }) => ({ url, idMc: idCh.manualClose, anMc: anonCh.manualClose, idWs: idCh.ws?.readyState ?? -1 })),
  fetchMany: () => relays.map((relay) => {
    const { url, anonCh, relVerGen = 0 } = relay
    return { url, up: anonCh.ready(), cls: classRelay(relay), gen: anonCh.gen, verGen: relVerGen, err: anonCh.lastError }
  }),
  netTransport,
  nativeSpecs: () => shellEngine()?.specs().map(({ url }) => url) ?? [],
  yggFirst: () => netTransportPlatform() && netTransport() === 'auto' && transportMode() === 'ygg',
  znsHold: policyClocks,
  plainWsBlocked: nativePlainWsBlocked,
  relayBusyNow: relayBusy,
  linkUp: () => ({ anon: anyReady('anonCh'), id: anyReady('idCh'), busy: relayBusy(), wedged: run.saveWedged, outq: state._outqTotal }),
  egressLen: () => egressLength(),
  bundleHealth: () => ({
    label: bundleHealthLabel(), healed: health.healed,
    relays: relays.map(({ bchk, bchkRes }) => ({ st: bchk ?? null, res: bchkRes ? plain(bchkRes) : null })),
  }),
  qregN: () => registered.again,
}

export const driven = {
  /** Nobody waits out a back-off. */
  kick(): number {
    const idle = relays.flatMap(({ idCh, anonCh }) => [idCh, anonCh]).filter((channel) => !channel.manualClose && !channel.ready() && !channel.connecting())
    for (const channel of idle) {
      channel.retries = 0
      void channel.dial()
    }
    return idle.length
  },
  relayRank(pings: Record<string, number>, hold?: boolean): string[] {
    rankAs(pings)
    const stop = startRelayProbe()
    if (hold) stop()
    updateStatus()
    const own = clearNetRelays().map(({ url }) => url)
    return capOn() ? own.filter((url) => relayPlan().active.has(url)) : own
  },
  dirFbTest: async (lines: string[]) => (await borrowing.load()).borrowFrom(lines),
  policyTick() {
    updateStatus()
    return { hold: yggHoldActive(world.now()), healthy: primaryHealthy() }
  },
  srvMerge: (text: string) => void mergeImportedServers(text),

  // Deposits
  egressFill: (count: number) =>
    egressLength(Array.from({ length: Math.max(0, Math.trunc(count) || 0) }, () => mail2_cover_deposit(world.now(), 0, true, world.now()))),
  dropAcks: (count: number) => void (orders.__dropAcks = count),
  blockDep: (count: number) => (orders.__blockDep = count),

  // The own keys at the relays, and those of others
  topUp: async () => void (await Promise.all(relays.map(maybeTopUp))),
  bundleCheck: (probe?: boolean) => Promise.all(relays.map((relay) => bundleSelfCheck(relay, probe))),
  bundleInfo: () => Promise.all(relays.map(async ({ idCh }) => {
    try {
      const { kind, relayGen, localGen, baseMatch, foreign, pool } = readFacts(await idCh.rpc(req_bundle_info(state.account!)))
      return { kind, relayGen, localGen, baseMatch, foreign, pool }
    } catch (error) {
      return { err: messageOf(error) }
    }
  })),
  async drainBundle(peer: Hex, times: number) {
    let got = 0
    for (let i = 0; i < times; i++) if ((await fetchBundleAny(unhex(peer))).bundle) got++
    return got
  },
  forceRotateSpk: rotateNow,
  rotateSpk: maybeRotateSpk,
}
