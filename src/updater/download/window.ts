/**
 * How much may be under way. A release is the largest thing that a client ever fetches and nobody waits for it: as soon as
 * answers begin to queue on the way, it asks for half as much, so that chats go on as if it were not there.
 */
import { now } from '../../base/time.ts'
import { device } from '../../base/device.ts'
import { NUP_LS } from '../settings.ts'
import { nup } from '../state.ts'
import { lineOf, type Job, type Line } from './job.ts'

export const NUP_WIN_FG = 8
const NUP_WIN_BG = 2
const NUP_FLY_MAX = 24
const NUP_FLY_MIN = 0.5
/** An answer so much slower than the best of late stood in a queue. */
const NUP_QDELAY_MS = 500
const NUP_BASE_BUCKET_MS = 10_000
const NUP_BASE_BUCKETS = 12
/** Relays allow 60. */
const NUP_SOCK_RPS = 50
export const NUP_BG_GAP_MS = 80

interface Device {
  document?: { hidden: boolean }
  navigator?: { connection?: { saveData?: boolean } }
}

/** Of every relay now: the whole width only while somebody looks, or waits for it. */
export function nupWinCap(job = nup.job): number {
  if (job?.boost || (job?.file && device.get(NUP_LS.manual) === job.file)) return NUP_WIN_FG
  const { document, navigator } = globalThis as Device
  const { metered, dataSaver, powerSave } = nup.status ?? {}
  return document?.hidden || navigator?.connection?.saveData || metered || dataSaver || powerSave ? NUP_WIN_BG : NUP_WIN_FG
}

export const nupWinOf = (line: Line, cap: number): number => Math.max(1, Math.floor(Math.min(cap, line.win)))
export const nupFlying = (job: Job): number => [...job.lines.values()].reduce((sum, { inflight }) => sum + inflight, 0)

/** The shortest round trip of the last two minutes: a path that changed for good counts after that. */
export function nupBase(line: Line, rtt?: number): number {
  const stretch = Math.floor(now() / NUP_BASE_BUCKET_MS)
  line.base = line.base.filter(([at]) => at > stretch - NUP_BASE_BUCKETS)
  const last = line.base.at(-1)
  if (rtt !== undefined && last?.[0] === stretch) last[1] = Math.min(last[1], rtt)
  else if (rtt !== undefined) line.base.push([stretch, rtt])
  return line.base.length ? Math.min(...line.base.map(([, ms]) => ms)) : 0
}

/** One congestion halves once, however many answers tell of it. */
const mayCut = (cutAt: number, base: number): boolean => now() - cutAt >= Math.max(NUP_QDELAY_MS, base)

export function nupWinCut(line: Line, cap: number, base: number): void {
  if (!mayCut(line.cutAt, base)) return
  line.cutAt = now()
  line.slowStart = false
  line.win = Math.max(1, Math.min(cap, line.win) / 2)
}

function nupFlyCut(job: Job, base: number): void {
  if (!mayCut(job.flyCutAt, base)) return
  job.flyCutAt = now()
  job.flySlowStart = false
  job.fly = Math.max(NUP_FLY_MIN, job.fly / 2)
}

export function nupOnChunk(job: Job, url: string, rtt: number, cap: number): void {
  const line = lineOf(job, url)
  const base = nupBase(line, rtt)
  if (rtt > base + NUP_QDELAY_MS) {
    nupWinCut(line, cap, base)
    nupFlyCut(job, base)
  } else {
    const win = Math.min(cap, line.win)
    line.win = Math.min(cap, win + (line.slowStart ? 1 : 1 / win))
    job.fly = Math.min(NUP_FLY_MAX, job.fly + (job.flySlowStart ? 1 : 1 / Math.max(1, job.fly)))
  }
  if (job.fly < 1) job.flyAt = now() + rtt * (1 / job.fly - 1)
}

/** When this relay may be asked next. */
export function nupSendAt(line: Line, at: number, background: boolean): number {
  line.sent = line.sent.filter((sent) => at - sent < 1000)
  const free = line.sent.length >= NUP_SOCK_RPS ? line.sent[line.sent.length - NUP_SOCK_RPS]! + 1000 : at
  const last = line.sent.at(-1)
  return background && last !== undefined ? Math.max(free, last + NUP_BG_GAP_MS) : free
}
