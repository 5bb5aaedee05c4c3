/** The release that is being fetched, in one line for the diagnosis. */
import { nupRate } from './download/job.ts'
import { nup } from './state.ts'

export function nupLine(): string {
  const { state, job } = nup
  if (!job) return state
  const stored = `${state} · ${job.got}/${job.total}`
  if (state !== 'downloading' || !job.got) return stored
  const lines = [...job.lines.values()].filter(({ ready }) => ready).map(({ win, inflight }) => `${Math.round(win)}/${inflight}`)
  return `${stored} · ${(nupRate() / 1e6).toFixed(2)} MB/s · [${lines.join(' ')}] · ${job.fly.toFixed(1)}/${job.held}`
}
