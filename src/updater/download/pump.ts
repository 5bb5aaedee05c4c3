/**
 * Drives the download: first the signed table of chunks, then the chunks from several relays at once, each handed to the shell as
 * it comes. It steps aside for calls and for people's own files.
 */
import { unhex } from '../../base/bytes.ts'
import { HOUR_MS, MINUTE_MS, now, since, span } from '../../base/time.ts'
import { req_release_chunk, resp_release_chunk, type ReleaseChunkReply } from '../../core/index.ts'
import { filesMove } from '../../files/index.ts'
import type { RelayChannel, RelayEntry } from '../../net/index.ts'
import { netLogPush } from '../../transport/index.ts'
import { nupActive, nupNative } from '../native.ts'
import { nupCheckNow } from '../offer.ts'
import { nup, nupCallActive, nupEmit, setState } from '../state.ts'
import { nupPut } from './hand-over.ts'
import { lineOf, nupClearJob, nupCloseBulk, nupDropJob, nupEndJob, nupHas, nupNoteBytes, takeProgress, type Job, type Line } from './job.ts'
import { canServe, nupBulkChannel, nupEligible, nupNoteLack, nupNoteTimeout, nupRefillHome, nupStrikeBad, restLine } from './relays.ts'
import { NUP_BG_GAP_MS, NUP_WIN_FG, nupBase, nupFlying, nupOnChunk, nupSendAt, nupWinCap, nupWinCut, nupWinOf } from './window.ts'

const NUP_HELD_MAX = 32
const NUP_ST_REFRESH_MS = 30_000
const NUP_STALL_MS = 30 * MINUTE_MS
const NUP_ALL_LACK_CLEAR_MS = 24 * HOUR_MS
const BOOST_MS = 10 * MINUTE_MS
/** Behind a call or a file of somebody. */
const ASIDE_MS = 1500
const HELLO_MS = 600
const IDLE_MS = 2500
const CLEARED_MS = 2000
/** Until a full disk is tried again. */
const REFUSED_MS = 30_000
const BUSY_MS = 250

let timer: ReturnType<typeof setTimeout> | undefined
let timerAt = 0

/** The earliest wish holds. */
function nupArm(ms: number): void {
  if (!nup.job || nup.job.stop) return
  const at = now() + Math.max(0, Math.floor(ms))
  // With a timer due in 100 ms, a wish for 250 ms is dropped, while one for 0 ms replaces it.
  if (timer !== undefined && timerAt <= at) return
  clearTimeout(timer)
  timerAt = at
  timer = setTimeout(() => {
    // Cleared before the tick, because the tick arms the next one: a timer still noted here, with
    // its time already past, would win over every new wish.
    timer = undefined
    nupTick().catch(() => nupArm(IDLE_MS))
  }, at - now())
}

/**
 * Needs a job that was set up before; false means that there is none or that the updater is not
 * active. It also takes up a job that `nupStallCheck` paused.
 */
export function nupStartDownload(): boolean {
  const { job } = nup
  if (!nupActive() || !job) return false
  if (job.state === 'ready' || nup.state === 'ready') {
    setState('ready')
    return true
  }
  job.stop = job.paused = false
  // The stall clock starts anew, or a job paused for standing still would be found stalled again
  // at once.
  job.progressAt = now()
  job.boost ||= nup.boostAt > 0 && since(nup.boostAt) < BOOST_MS
  nup.progress = { state: 'downloading', got: job.got, total: job.total }
  setState('downloading')
  nupArm(0)
  return true
}

/** Neither held nor under way; -1 without one. */
function nupNextIdx(job: Job): number {
  for (let step = 0; step < job.total; step++) {
    const at = (job.cursor + step) % job.total
    if (nupHas(job, at) || job.assigned.has(at)) continue
    job.cursor = (at + 1) % job.total
    return at
  }
  return -1
}

/**
 * One step of the download. The order of the checks is the order of precedence: calls, files of
 * people, a resting shell, relays that lack the file, the table, the finish, and only then chunks.
 * A branch that goes on sees to the next tick itself; a stopped or paused job gets none.
 */
async function nupTick(): Promise<void> {
  const { job } = nup
  if (!job || job.stop || job.paused || !nupActive()) return
  if (nupCallActive()) {
    if ([...job.lines.values()].some(({ channel }) => channel)) {
      nupCloseBulk(job)
      // After the call the download feels its way up again from at most two requests.
      job.fly = Math.min(2, job.fly)
      job.flySlowStart = true
    }
    return nupArm(ASIDE_MS)
  }
  // Unlike for a call, the connections stay open here.
  if (filesMove()) return nupArm(ASIDE_MS)
  if (job.restUntil > now()) return nupArm(job.restUntil - now())
  if (nupCheckAllLack(job)) return
  if (job.state === 'table') return job.tableInflight ? nupArm(500) : nupFetchTable(job)
  // A total of 0 means that the count is not known yet; without the first check, 0 of 0 would pass
  // for complete.
  if (job.total > 0 && job.got >= job.total) return nupFinish(job)
  nupRefillHome(job)
  if (since(job.statusAt) > NUP_ST_REFRESH_MS) {
    // Noted before the answer is there, so that the ticks in between do not ask again.
    job.statusAt = now()
    void nupNative.status().then((status) => status.error ? undefined : void (nup.status = status))
  }

  const cap = nupWinCap()
  const wakes: number[] = []
  const usable = usableLines(job, cap, wakes)
  const sent = ask(job, usable, cap < NUP_WIN_FG, wakes)
  const wake = wakes.length ? Math.min(...wakes) - now() : undefined
  // With nothing under way only the clock can wake the pump: at the earliest wake, but not within
  // 200 ms, or after 2.5 s if there is none. Otherwise it looks again within 250 ms. A wake in 40
  // ms is thus kept when requests are flying and becomes 200 ms when none are.
  if (!sent && !nupFlying(job)) nupArm(wake === undefined ? IDLE_MS : Math.max(200, wake))
  else nupArm(wake === undefined ? BUSY_MS : Math.min(BUSY_MS, Math.max(10, wake)))
}

interface Usable {
  relay: RelayEntry
  channel: RelayChannel
  line: Line
  win: number
}

/** `wakes`: when another one may be. */
function usableLines(job: Job, cap: number, wakes: number[]): Usable[] {
  const usable: Usable[] = []
  for (const relay of job.home) {
    const line = lineOf(job, relay.url)
    const free = Math.max(line.restUntil, line.gapAt)
    // A relay that is not eligible leaves no wake: time alone is not expected to bring it back.
    if (!nupEligible(job, relay)) continue
    if (free > now()) {
      wakes.push(free)
      continue
    }
    const channel = nupBulkChannel(job, relay, () => nupArm(0))
    if (line.ready && channel.ready()) usable.push({ relay, channel, line, win: nupWinOf(line, cap) })
    else wakes.push(now() + HELLO_MS)
  }
  return usable
}

/** One request at each relay in turn, so that they share evenly what may be under way. False: nothing left. */
function ask(job: Job, usable: readonly Usable[], background: boolean, wakes: number[]): boolean {
  let flying = nupFlying(job)
  // A limit below one stands for less than one request at a time: when none is under way, the next
  // waits for `flyAt`.
  if (job.fly < 1 && !flying && job.flyAt > now()) {
    wakes.push(job.flyAt)
    return false
  }
  if (!usable.length) return false
  const limit = Math.max(1, Math.floor(job.fly))
  // Each call begins one relay further on, so that the first in the list is not favoured when the
  // limit is small.
  const start = job.turn++
  const closed = new Set<Usable>()
  const full = (): boolean => flying >= limit || job.held >= NUP_HELD_MAX
  let sent = false
  // Goes round until the limit is reached or a whole round sent nothing. With a limit of 3 and two
  // free relays, the order is first, second, first.
  for (let went = true; went && !full();) {
    went = false
    for (let step = 0; step < usable.length && !full(); step++) {
      const one = usable[(start + step) % usable.length]!
      if (closed.has(one) || one.line.inflight >= one.win) continue
      const at = nupSendAt(one.line, now(), background)
      if (at > now()) {
        wakes.push(at)
        // Out for the rest of this call, so its wake is noted only once.
        closed.add(one)
        continue
      }
      const index = nupNextIdx(job)
      if (index < 0) return sent
      // Not awaited, but it runs up to its first `await` at once: the index is assigned and
      // `inflight` raised before the loop looks at them again.
      void nupDispatch(job, one, index)
      went = sent = true
      flying++
    }
  }
  return sent
}

/**
 * A reply that cannot be parsed becomes "invalid" here; if it threw, the caller would count it as
 * a timeout instead of a strike.
 */
function read(bytes: Uint8Array, file: Uint8Array, index: number): ReleaseChunkReply {
  try {
    return resp_release_chunk(bytes, file, index)
  } catch {
    return { kind: 'invalid' }
  }
}

async function nupDispatch(job: Job, { relay, channel, line }: Usable, index: number): Promise<void> {
  const at = now()
  const file = unhex(job.file)
  job.assigned.add(index)
  line.inflight++
  line.sent.push(at)
  let answer: ReleaseChunkReply
  try {
    answer = read(await channel.rpc(req_release_chunk(file, index)), file, index)
  } catch {
    nupNoteTimeout(job, relay, channel)
    // Freed before the next tick, so that another relay can be asked for the same chunk.
    job.assigned.delete(index)
    return nupArm(0)
  } finally {
    line.inflight--
  }
  const rtt = now() - at
  if (answer.kind === 'chunk') {
    line.timeouts = 0
    job.allLackAt = 0
    nupOnChunk(job, relay.url, rtt, nupWinCap())
    // The request no longer counts as in flight, so the relay may be asked again while the shell
    // writes. `ask` stops once 32 chunks wait like this.
    job.held++
    nupArm(0)
    await handOver(job, relay, answer.data, index)
    job.held--
  } else if (answer.kind === 'error') {
    const cap = nupWinCap()
    // A relay that is overloaded first gets a smaller window; one already down to a single request
    // has to rest, as after any other error.
    if (/^(busy|rate limited)$/.test(answer.error) && nupWinOf(line, cap) > 1) nupWinCut(line, cap, nupBase(line))
    else restLine(job, relay)
  } else blame(job, relay, answer.kind)
  // Only after the shell has answered: until then the chunk is not in `have`, and `nupNextIdx`
  // would pick it a second time.
  job.assigned.delete(index)
  nupArm(0)
}

const blame = (job: Job, relay: RelayEntry, kind: 'lack' | 'invalid'): void => (kind === 'lack' ? nupNoteLack : nupStrikeBad)(job, relay)

async function handOver(job: Job, relay: RelayEntry, data: Uint8Array, index: number): Promise<void> {
  const answer = await nupPut(job, data, index)
  if (!answer.error) {
    // Only now is it known to be what the publisher signed.
    const line = lineOf(job, relay.url)
    line.strikes = 0
    line.lacking = false
    nupNoteBytes(job, data.length)
    nupApplyProgress(job, answer)
  } else if (answer.error === 'bad-chunk') nupStrikeBad(job, relay)
  // A shell that is busy, or a job that ended: the chunk stays missing and is fetched again.
  else if (answer.error !== 'busy' && answer.error !== 'stopped') {
    // The trouble lies with the shell, not with the relay, so the whole job rests and nobody gets
    // a strike. The shell is then asked what it really holds.
    job.restUntil = now() + span(REFUSED_MS)
    await nupResync()
  }
}

/**
 * The table is fetched as chunk 0 of a file of its own, from one relay at a time. Once the shell
 * accepts it, the job's state leaves "table" and the next tick goes on to chunks.
 */
async function nupFetchTable(job: Job): Promise<void> {
  nupRefillHome(job)
  const relay = job.home.find((one) => nupEligible(job, one) && lineOf(job, one.url).restUntil <= now())
  if (!relay) return nupArm(ASIDE_MS)
  const line = lineOf(job, relay.url)
  const channel = nupBulkChannel(job, relay, () => nupArm(0))
  if (!line.ready || !channel.ready()) return nupArm(HELLO_MS)
  // Ticks that come meanwhile see this and wait instead of asking for the table twice.
  job.tableInflight = true
  const at = now()
  try {
    const file = unhex(job.table)
    const answer = read(await channel.rpc(req_release_chunk(file, 0)), file, 0)
    // The relay is left alone for at least as long as its answer took.
    line.gapAt = now() + Math.max(NUP_BG_GAP_MS, now() - at)
    if (answer.kind === 'error') restLine(job, relay)
    else if (answer.kind !== 'chunk') blame(job, relay, answer.kind)
    else {
      const verdict = await nupNative.table(answer.data, job.file)
      if (verdict.error === 'bad-table') nupStrikeBad(job, relay)
      else if (verdict.error) await nupResync()
      else {
        job.allLackAt = 0
        nupApplyProgress(job, { state: 'download', ...verdict })
      }
    }
  } catch {
    nupNoteTimeout(job, relay, channel)
  } finally {
    job.tableInflight = false
    nupArm(0)
  }
}

function nupApplyProgress(job: Job, answer: Parameters<typeof takeProgress>[1]): void {
  takeProgress(job, answer)
  // The job may have ended while the shell was answering; its late numbers must not show up as the
  // progress of another.
  if (nup.job !== job) return
  nup.progress = { state: 'downloading', got: job.got, total: job.total }
  nupEmit()
}

/** The shell knows better what it holds. */
export async function nupResync(): Promise<void> {
  const status = await nupNative.status()
  // No answer says nothing about what is held, so everything stays as it was.
  if (status.error) return
  nup.status = status
  nup.floor = status.floor ?? nup.floor
  const held = status.job?.descriptor ?? status.job
  const { job } = nup
  // If the shell still holds something, the job takes over its numbers. If it holds nothing, a
  // running job or a "ready" state has lost its ground and is cleared.
  if (held && job) {
    takeProgress(job, held)
    nup.progress = { state: job.state, got: job.got, total: job.total }
  } else if (job || nup.state === 'ready') {
    nupEndJob()
    nup.descriptor = nup.progress = null
    // Nothing is on its way any more, and nothing is left to install.
    if (nup.state === 'downloading' || nup.state === 'ready') nup.state = 'idle'
  }
  nupEmit()
}

async function nupFinish(job: Job): Promise<void> {
  // Chunks answered late can arm further ticks while the shell puts the file together; a second
  // finish must not start beside the first.
  if (job.finishing) return
  job.finishing = true
  const answer = await nupNative.finish()
  job.finishing = false
  if (nup.job !== job) return
  if (!answer.error) {
    job.state = 'ready'
    // From here on `nupArm` does nothing for this job.
    job.stop = true
    nup.descriptor = { ...nup.descriptor, ...answer, state: 'ready' }
    nupCloseBulk(job)
    netLogPush('nup', `ready ${answer.version ?? '?'}`)
    return setState('ready')
  }
  // Without an answer nothing is known of the release yet: putting a large one together may take long.
  if (!['incomplete', 'hash', 'timeout'].includes(answer.error)) return nupDropJob(answer.error)
  // Brings the shell's view of the chunks: the next tick fetches what is missing, or tries to
  // finish again if nothing is. If the job ended here, the arming below has no effect.
  await nupResync()
  nupArm(500)
}

/** A download that fetches nothing is none: the policy may begin it again. */
export function nupStallCheck(): boolean {
  const { job } = nup
  if (nup.state !== 'downloading') return false
  if (job && !job.stop && !job.paused && since(job.progressAt) < NUP_STALL_MS) return false
  netLogPush('nup', 'stall')
  if (job && !job.stop) {
    // Paused, not ended: the job keeps its bitmap, and `nupStartDownload` can go on from there.
    job.paused = true
    nupCloseBulk(job)
    clearTimeout(timer)
    timer = undefined
  }
  setState(job?.state === 'ready' ? 'ready' : !job ? 'idle' : nup.descriptor?.outdated ? 'outdated' : 'offered')
  return true
}

/** True when the job is over: for a whole day nobody had the file any more. */
function nupCheckAllLack(job: Job): boolean {
  // One relay that can serve, or a complete file, sets the clock back to 0; the day has to pass
  // without a break.
  if ((job.total > 0 && job.got >= job.total) || canServe(job)) job.allLackAt = 0
  else if (!job.allLackAt) job.allLackAt = now()
  else if (since(job.allLackAt) > NUP_ALL_LACK_CLEAR_MS) {
    nupClearJob()
    // `nupClearJob` does not wait for the shell to clear, so the new look at the relays comes two
    // seconds later.
    setTimeout(() => void nupCheckNow(), CLEARED_MS)
    return true
  }
  return false
}
