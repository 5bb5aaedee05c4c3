/**
 * The one release that is being fetched. What was fetched lies with the shell, which says so by its bitmap; everything here
 * can be lost at any time.
 */
import { b64dec } from '../../base/base64.ts'
import { HEX32 } from '../../base/bytes.ts'
import { now } from '../../base/time.ts'
import type { RelayChannel, RelayEntry } from '../../net/index.ts'
import { netLogPush } from '../../transport/index.ts'
import { nupNative, type Descriptor, type Progress } from '../native.ts'
import { nup, nupEmit, type UpdateState } from '../state.ts'

/** One relay, as this job has come to know it. */
export interface Line {
  channel?: RelayChannel
  /** Greeted, and may be asked. */
  ready: boolean
  inflight: number
  /** Requests that may be under way, in parts. */
  win: number
  slowStart: boolean
  cutAt: number
  /** The shortest round trips of the last minutes, one for each stretch of time. */
  base: [stretch: number, ms: number][]
  /** When the latest requests left. */
  sent: number[]
  gapAt: number
  restUntil: number
  strikes: number
  timeouts: number
  banned: boolean
  lacking: boolean
}

export interface Job {
  file: string
  table: string
  relId: string
  epoch: number
  seq: number
  size: number
  total: number
  got: number
  have: Uint8Array
  /** Of the shell: "table", "download" or "ready". */
  state: string
  home: RelayEntry[]
  lines: Map<string, Line>
  assigned: Set<number>
  /** Fetched chunks that the shell has not answered yet. */
  held: number
  /** What may be under way at all relays together, in parts. */
  fly: number
  flySlowStart: boolean
  flyCutAt: number
  flyAt: number
  turn: number
  cursor: number
  bytes: { at: number; n: number }[]
  statusAt: number
  progressAt: number
  allLackAt: number
  /** The shell could not keep a chunk: more would be fetched for nothing. */
  restUntil: number
  stop: boolean
  paused: boolean
  boost: boolean
  tableInflight: boolean
  finishing: boolean
}

export const NUP_WIN0 = 2
const NUP_FLY0 = 2

export function lineOf(job: Job, url: string): Line {
  let line = job.lines.get(url)
  if (!line) {
    line = {
      ready: false, inflight: 0, win: NUP_WIN0, slowStart: true, cutAt: 0, base: [], sent: [], gapAt: 0, restUntil: 0, strikes: 0, timeouts: 0,
      banned: false, lacking: false,
    }
    job.lines.set(url, line)
  }
  return line
}

// ── What the shell holds ─────────────────────────────────────────────────────────────────────────────────────────

const hasBit = (bits: Uint8Array, at: number): boolean => ((bits[at >> 3] ?? 0) >> (at & 7) & 1) === 1
export const nupHas = (job: Job, at: number): boolean => hasBit(job.have, at)
function nupPop(bits: Uint8Array, count: number): number {
  let sum = 0
  for (let at = 0; at < count; at++) if (hasBit(bits, at)) sum++
  return sum
}

function bitmap(text: string | undefined): Uint8Array | undefined {
  try {
    return text ? b64dec(text) : undefined
  } catch {
    return undefined
  }
}

export const chunksOf = ({ nchunks, total }: Descriptor): number => nchunks ?? total ?? 0

export function nupSetupJob(descriptor: Descriptor): void {
  const count = chunksOf(descriptor)
  const have = bitmap(descriptor.have)
  const running = nup.job
  if (running && running.file === descriptor.file && !running.stop) {
    if (have) running.have = have
    if (count) running.total = count
    running.got = descriptor.got ?? nupPop(running.have, running.total)
    running.state = descriptor.state ?? running.state
    return
  }
  nupEndJob()
  if (![descriptor.file, descriptor.table].every((name) => HEX32.test(name ?? ''))) return
  const held = have ?? new Uint8Array((count + 7) >> 3)
  const { file = '', table = '', id = '', epoch = 0, seq = 0, size = 0, state = 'table' } = descriptor
  nup.job = {
    file, table, relId: id, epoch, seq, size, total: count, got: descriptor.got ?? nupPop(held, count), have: held, state,
    home: [], lines: new Map(), assigned: new Set(), held: 0, fly: NUP_FLY0, flySlowStart: true, flyCutAt: 0, flyAt: 0, turn: 0, cursor: 0,
    bytes: [], statusAt: 0, progressAt: now(), allLackAt: 0, restUntil: 0, stop: false, paused: false, boost: false, tableInflight: false, finishing: false,
  }
  nup.progress = { state, got: nup.job.got, total: count }
}

/** The shell says how far it is; nothing of it that is missing changes anything. */
export function takeProgress(job: Job, answer: Progress & Pick<Descriptor, 'nchunks'>): void {
  const total = answer.nchunks ?? answer.total
  if (total) job.total = total
  job.have = bitmap(answer.have) ?? job.have
  const got = answer.got ?? nupPop(job.have, job.total)
  if (got !== job.got || (answer.state !== undefined && answer.state !== job.state)) job.progressAt = now()
  job.got = got
  job.state = answer.state ?? job.state
}

// ── The end of a job ─────────────────────────────────────────────────────────────────────────────────────────────

export function closeLine(line: Line | undefined): void {
  const { channel } = line ?? {}
  if (!line || !channel) return
  delete line.channel
  line.ready = false
  channel.close()
}

export function nupCloseBulk(job: Job): void {
  for (const line of job.lines.values()) closeLine(line)
}

export function nupEndJob(): void {
  if (!nup.job) return
  nup.job.stop = true
  nupCloseBulk(nup.job)
  nup.job = null
}

function forget(state: UpdateState): void {
  nupEndJob()
  nup.descriptor = nup.progress = null
  nup.state = state
  nupEmit()
}

/** The shell's word on a release that it gives up. */
export function nupDropJob(code: string): void {
  netLogPush('nup', `drop ${code}`)
  forget(code === 'held' ? 'held' : code === 'failed' || code === 'signer' ? 'failed' : 'idle')
}

/** No relay has it any more: the shell forgets what it holds of it. */
export function nupClearJob(): void {
  netLogPush('nup', 'clear all-lack')
  void nupNative.clear()
  forget('idle')
}

/** Bytes a second that reached the shell lately. */
const RATE_MS = 3000
export function nupNoteBytes(job: Job, n: number): void {
  const at = now()
  job.bytes = [...job.bytes.filter((one) => at - one.at <= RATE_MS), { at, n }]
}
export const nupRate = (job = nup.job): number =>
  (job?.bytes ?? []).reduce((sum, { at, n }) => sum + (now() - at <= RATE_MS ? n : 0), 0) / (RATE_MS / 1000)
