/** Which relays a release is fetched from, each over a socket of its own: no message ever waits behind a chunk. */
import { MINUTE_MS, now, span } from '../../base/time.ts'
import { req_hello } from '../../core/index.ts'
import {
  isParked, isYggGroupRelay, makeChannel, netTransport, relays, relayUp, shuffled, transportMode, type RelayChannel, type RelayEntry,
} from '../../net/index.ts'
import { nup } from '../state.ts'
import { closeLine, lineOf, NUP_WIN0, type Job } from './job.ts'
import { nupBase } from './window.ts'

const NUP_HOME = 9
const NUP_BACKOFF_MS = 30_000
const NUP_LACK_REST_MS = 10 * MINUTE_MS
const NUP_BAD_MAX = 2
const NUP_REST_TIMEOUTS = 3
const NUP_REST_MS = 15 * MINUTE_MS

/** Only relays that chats may use now. */
const nupPolicyOk = (relay: RelayEntry): boolean =>
  !isParked(relay) && relayUp(relay) && (netTransport() !== 'ygg-only' || isYggGroupRelay(relay))

function nupServesTarget(job: Job, relay: RelayEntry): boolean {
  const { relVer } = relay
  if (!relVer?.cap_release || !relVer.rel_id) return false
  return relVer.rel_id === job.relId || relVer.rel_seq > job.seq || relVer.rel_epoch > job.epoch
}

export function nupEligible(job: Job, relay: RelayEntry): boolean {
  const line = job.lines.get(relay.url)
  return !line?.banned && !line?.lacking && nupPolicyOk(relay) && nupServesTarget(job, relay)
}
export const canServe = (job: Job): boolean => relays.some((relay) => nupEligible(job, relay))

// ── What relays did wrong ────────────────────────────────────────────────────────────────────────────────────────

export const restLine = (job: Job, relay: RelayEntry, ms = NUP_BACKOFF_MS): void => void (lineOf(job, relay.url).restUntil = now() + span(ms))

function nupDropHome(job: Job, relay: RelayEntry): void {
  job.home = job.home.filter((one) => one !== relay)
  closeLine(job.lines.get(relay.url))
}

/** What it sent is not what the publisher signed. */
export function nupStrikeBad(job: Job, relay: RelayEntry): void {
  const line = lineOf(job, relay.url)
  line.banned = ++line.strikes >= NUP_BAD_MAX
  if (line.banned) nupDropHome(job, relay)
  else restLine(job, relay)
}

export function nupNoteLack(job: Job, relay: RelayEntry): void {
  lineOf(job, relay.url).lacking = true
  restLine(job, relay, NUP_LACK_REST_MS)
  nupDropHome(job, relay)
}

/** A dead socket fails everything under way on it, and counts once: whoever comes second finds another socket there, or none. */
export function nupNoteTimeout(job: Job, relay: RelayEntry, channel: RelayChannel): void {
  const line = lineOf(job, relay.url)
  if (line.channel !== channel) return
  const often = ++line.timeouts >= NUP_REST_TIMEOUTS
  if (often) line.timeouts = 0
  restLine(job, relay, often ? NUP_REST_MS : NUP_BACKOFF_MS)
  closeLine(line)
}

// ── Sockets ──────────────────────────────────────────────────────────────────────────────────────────────────────

const inPrimary = (relay: RelayEntry): boolean => transportMode() === 'all' || isYggGroupRelay(relay) === (transportMode() === 'ygg')

export function nupRefillHome(job: Job): void {
  const eligible = relays.filter((relay) => nupEligible(job, relay))
  job.home = job.home.filter((relay) => eligible.includes(relay))
  const others = shuffled(eligible.filter((relay) => !job.home.includes(relay)))
  const preferred = others.filter(inPrimary)
  job.home.push(...(preferred.length || job.home.some(inPrimary) ? preferred : others).slice(0, NUP_HOME - job.home.length))
  for (const [url, line] of job.lines) if (!job.home.some((relay) => relay.url === url)) closeLine(line)
}

/** Answers at once; `opened` is called when it can be asked. */
export function nupBulkChannel(job: Job, relay: RelayEntry, opened: () => void): RelayChannel {
  const line = lineOf(job, relay.url)
  // One that the relay closed while nobody asked it anything is of no more use.
  if (line.channel && (line.channel.ready() || !line.ready)) return line.channel
  closeLine(line)
  const channel = line.channel = makeChannel('bulk', relay)
  void greet(job, relay, channel).then(opened, () => {
    if (line.channel !== channel) return
    restLine(job, relay)
    closeLine(line)
  })
  return channel
}

async function greet(job: Job, relay: RelayEntry, channel: RelayChannel): Promise<void> {
  await channel.connect()
  const at = now()
  await channel.rpc(req_hello(true))
  const line = lineOf(job, relay.url)
  if (nup.job !== job || line.channel !== channel) return
  line.ready = line.slowStart = true
  line.base = []
  nupBase(line, now() - at)
  line.win = NUP_WIN0
}
