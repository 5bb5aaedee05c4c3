/**
 * Which relays carry the traffic and which wait: the pool falls into a primary and a secondary group, and the secondary
 * stays closed while the primary answers. Everything here reads and decides; `applyTransportPolicy` acts.
 */
import { device } from '../base/device.ts'
import { span } from '../base/time.ts'
import { relays, relayUp } from './relays.ts'
import { netTransport, netTransportPlatform } from './shell.ts'
import type { GroupOrder, RelayAddress, RelayChannel, RelayEntry } from './types.ts'
import { world } from './world.ts'

/** Silence of the primary group after which the secondary opens. */
export const YGG_FAILOVER_MS = 15_000
/** Stable answers of the primary group after which the secondary closes again. */
export const YGG_FAILBACK_MS = 30_000
/** A request unanswered this long: the path is slow, if not dead. */
const YGG_STALL_MS = 4000

const isOrder = (value: string | null): value is GroupOrder => value === 'ygg' || value === 'direct' || value === 'all'

/** Which group comes first; "all" uses every relay at once and closes none. */
export function transportMode(): GroupOrder {
  if (netTransportPlatform()) return netTransport() === 'clearnet' ? 'all' : 'ygg'
  const chosen = device.get('zelna_transport_mode')
  if (isOrder(chosen)) return chosen
  const built = world.config('ZELNA_TRANSPORT_DEFAULT')
  return isOrder(built) ? built : 'all'
}

/** A local proxy or tunnel on the device itself. */
export function isLoopbackUrl(url: string): boolean {
  return /^(?:native:\/\/|wss?:\/\/(?:127\.0\.0\.1|localhost)(?:[:/?#]|$))/i.test(url)
}

/** Rides the Yggdrasil overlay. A browser reaches it only through a proxy on the device. */
export function isYggGroupRelay(relay: RelayAddress): boolean {
  if (relay.native) return relay.native.kind === 'ygg'
  return !!relay.ygg || (!netTransportPlatform() && isLoopbackUrl(relay.url))
}

function inPrimary(relay: RelayAddress, order: GroupOrder): boolean {
  return order === 'all' || isYggGroupRelay(relay) === (order === 'ygg')
}

/** The pool in the order in which features try relays one after another. */
export function orderedRelays(): RelayEntry[] {
  const order = transportMode()
  return [...relays.filter((relay) => inPrimary(relay, order)), ...relays.filter((relay) => !inPrimary(relay, order))]
}

// ── Clocks of the primary group ──────────────────────────────────────────────────────────────────────────────────

/** 0 stands for "not now": not silent, not healthy, nothing unanswered. */
export const clocks = {
  /** First bring-up of this page. */
  bootAt: 0,
  yggDownSince: 0,
  /** Send time of the earliest request that the overlay group left unanswered since it was last heard. */
  yggSilentAt: 0,
  primaryUpSince: 0,
  everUp: false,
}

/** Another mode: what was stable has to prove it anew, and an overlay that was not used so far begins as at the start of the page. */
export function restartTransportClocks(wasClearNet: boolean): void {
  clocks.primaryUpSince = 0
  if (!wasClearNet && clocks.yggDownSince) return
  clocks.yggDownSince = world.now()
  clocks.yggSilentAt = 0
}

function yggChannels(): RelayChannel[] {
  return relays.filter(isYggGroupRelay).flatMap((relay) => [relay.idCh, relay.anonCh])
}

function yggHeardAt(): number {
  return Math.max(0, ...yggChannels().map((channel) => channel.rxAt))
}

/** A request to the overlay group went unanswered: the group is silent from the moment it left, not from now. */
export function yggNoteSilence(sentAt: number): void {
  if (yggHeardAt() >= sentAt) return
  if (!clocks.yggSilentAt || sentAt < clocks.yggSilentAt) clocks.yggSilentAt = sentAt
}

export function primaryHealthy(): boolean {
  const order = transportMode()
  if (order === 'all') return true
  // Sockets of a dead path look open for minutes: an unanswered request counts more than they do.
  if (order === 'ygg' && clocks.yggSilentAt) return false
  return relays.some((relay) => inPrimary(relay, order) && relayUp(relay))
}

function yggStalling(t: number): boolean {
  const heard = yggHeardAt()
  return yggChannels().some((channel) => channel.ready()
    && [...channel.pending.values()].some(({ at }) => at > heard && t - at >= YGG_STALL_MS))
}

/** In 'auto' the ClearNet group waits while the overlay answers, and for a while after it fell silent. */
export function yggHoldActive(t: number): boolean {
  if (!netTransportPlatform() || netTransport() !== 'auto' || !relays.some(isYggGroupRelay)) return false
  return primaryHealthy() || t - (clocks.yggDownSince || t) < span(YGG_FAILOVER_MS)
}

/** The policy keeps this relay closed. Whoever opens a socket or calls a relay dead asks this first. */
export function isParked(relay: RelayAddress): boolean {
  const order = transportMode()
  if (inPrimary(relay, order)) return false
  return primaryHealthy() || netTransport() === 'ygg-only' || yggHoldActive(world.now())
}

// ── One step of the policy ───────────────────────────────────────────────────────────────────────────────────────

export interface PolicyStep {
  secondary: RelayEntry[]
  /** 'park' closes the secondary group, 'open' lets it in, 'leave' changes nothing. */
  action: 'park' | 'open' | 'leave'
  /** When to look again without being asked; 0 for never. */
  due: number
}

export function policyStep(t: number): PolicyStep {
  const order = transportMode()
  if (order === 'all') return { secondary: [], action: 'leave', due: 0 }
  const healthy = primaryHealthy()
  tickClocks(t, healthy)

  const yggOnly = netTransport() === 'ygg-only'
  const stalling = healthy && order === 'ygg' && yggStalling(t)
  const stable = healthy && !stalling && t - clocks.primaryUpSince >= span(YGG_FAILBACK_MS)
  const hold = yggOnly || yggHoldActive(t)
  const secondary = relays.filter((relay) => !inPrimary(relay, order))
  const live = secondary.some((relay) => [relay.idCh, relay.anonCh].some((ch) => !ch.manualClose || ch.ready()))

  let due = 0
  if (!yggOnly && hold && !healthy) due = (clocks.yggDownSince || t) + span(YGG_FAILOVER_MS)
  else if (!yggOnly && healthy && !stable && live) {
    due = Math.max(clocks.primaryUpSince + span(YGG_FAILBACK_MS), stalling ? t + 1000 : 0)
  }
  return { secondary, action: stable || yggOnly ? 'park' : hold ? 'leave' : 'open', due }
}

function tickClocks(t: number, healthy: boolean): void {
  // The clock was set back: what was noted before would lie ahead for hours, and hold everything up so long.
  for (const name of ['yggDownSince', 'yggSilentAt', 'primaryUpSince'] as const) clocks[name] = Math.min(clocks[name], t)
  if (healthy) {
    clocks.everUp = true
    clocks.primaryUpSince ||= t
    clocks.yggDownSince = 0
    return
  }
  clocks.primaryUpSince = 0
  clocks.yggDownSince ||= clocks.yggSilentAt ? Math.min(clocks.yggSilentAt, t) : t
}
