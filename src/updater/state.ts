/** What the updater knows, for its own parts and for the screens that show it. Nothing of it outlives the page. */
import { accountTravels } from '../backup/index.ts'
import { signal } from '../base/signal.ts'
import { now } from '../base/time.ts'
import type { Job } from './download/job.ts'
import type { Descriptor, Floor, Status } from './native.ts'

export type UpdateState =
  /** Nothing to act on. */
  | 'idle'
  /** The shell took a release, and nothing is fetched yet; "outdated": and this client is too old to go on for long. */
  | 'offered' | 'outdated'
  | 'downloading' | 'ready'
  /** The shell keeps the release back; or refuses it, or lacks room. */
  | 'held' | 'failed'

export const nup = {
  floor: null as Floor | null,
  descriptor: null as Descriptor | null,
  /** The last answer that was one. */
  status: null as Status | null,
  progress: null as { state: string; got: number; total: number } | null,
  state: 'idle' as UpdateState,
  snoozeUntil: 0,
  /** Bytes that the shell lacked when it last refused for want of room. */
  spaceNeed: 0,
  job: null as Job | null,
  checking: false,
  /** The last check met only manifests that failed verification. */
  verifyFailed: false,
  /** When the person last asked to check or to fetch. */
  boostAt: 0,
  installing: false,
}

const changed = signal()
export const onNupChange = changed.on
export const nupEmit = (): void => changed.emit()

export function setState(state: UpdateState): void {
  nup.state = state
  nupEmit()
}

/** Somebody waits: what they wait for gets the whole line, also behind another window. */
export function nupBoost(): void {
  nup.boostAt = now()
  if (nup.job) nup.job.boost = true
}

/** Somebody calls or is called, or their account is being copied: a release waits, and nothing is installed. */
export let nupCallActive = accountTravels
export function heedCalls(callUp: () => boolean): void {
  nupCallActive = () => callUp() || accountTravels()
}
