/**
 * When the client fetches a release by itself. Nobody is told of any of it: people hear of an update once it only needs to be
 * installed.
 */
import { device } from '../base/device.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { DAY_MS, HOUR_MS, isDue, MINUTE_MS, now } from '../base/time.ts'
import { job, type Tempo } from '../vault/index.ts'
import { nupCheckNow } from './offer.ts'
import { nupActive, nupNative, type Descriptor } from './native.ts'
import { nupStartDownload } from './download/pump.ts'
import { NUP_LS, NUP_LS_PENDING, nupAutoOn, nupLsNum, nupLsSetNum, u32 } from './settings.ts'
import { nup, nupBoost } from './state.ts'

const NUP_ROLLOUT_MAX = 72
const NUP_WIFI_WAIT_MS = 7 * DAY_MS
const NUP_GATE_RECHECK_MS = 15 * MINUTE_MS
const AGAIN: Tempo = [10 * MINUTE_MS, 2 * HOUR_MS, true]

/** Drawn once for a release, so that not all clients come to the relays in the same hour. */
export function nupRolloutDeadline(seq = 0, urgency = 0, rolloutH = 0): number {
  const key = `${NUP_LS.jitter}${u32(seq)}` as const
  const drawn = nupLsNum(key)
  if (drawn > 0) return drawn
  const hours = urgency >= 2 ? 0 : Math.min(NUP_ROLLOUT_MAX, Math.max(0, rolloutH))
  const deadline = now() + Math.floor(Math.random() * hours * HOUR_MS)
  nupLsSetNum(key, deadline)
  return deadline
}

const nupOld = (desc: Descriptor | null): boolean => !!desc?.outdated || nup.state === 'outdated'

/** `strict`: only where it costs nothing. Otherwise what waited a week for such a network takes any, unless data is to be saved. */
export function nupNetOk(desc: Descriptor | null, strict: boolean): boolean {
  if (nupNative.platform !== 'android') return true
  const { metered, dataSaver, powerSave } = nup.status ?? {}
  if (metered === false && !dataSaver && !powerSave) return true
  if (strict || dataSaver) return false
  if ((desc?.urgency ?? 0) >= 2 || nupOld(desc)) return true
  const release = desc?.id || String(u32(desc?.seq))
  const [, known, since] = /^(.*):(\d+)$/.exec(device.get(NUP_LS.wifiwait) ?? '') ?? []
  // A clock that was ahead must not hold it back for as long.
  if (known === release && Number(since) <= now()) return now() - Number(since) > NUP_WIFI_WAIT_MS
  device.set(NUP_LS.wifiwait, `${release}:${now()}`)
  return false
}

export function nupAutoAllowed(desc: Descriptor | null): boolean {
  if (!desc || (!nupAutoOn() && !nupOld(desc))) return false
  const { seq, urgency = 0, rollout_h } = desc
  if (!isDue(nupRolloutDeadline(seq, urgency, rollout_h), NUP_ROLLOUT_MAX * HOUR_MS)) return false
  // The clock was set back since the last one.
  if (urgency < 1 && !isDue(nupLsNum(NUP_LS.lastauto), DAY_MS)) return false
  return nupNetOk(desc, !nupAutoOn())
}

let gate: ReturnType<typeof setTimeout> | undefined

export function nupMaybeAutoStart(): void {
  const { job, descriptor } = nup
  if (!nupActive() || !job || job.stop || (nup.state !== 'offered' && nup.state !== 'outdated')) return
  const partial = job.got > 0
  const manual = !!job.file && job.file === device.get(NUP_LS.manual)
  if (partial ? manual || nupNetOk(descriptor, false) : nupAutoAllowed(descriptor)) {
    if (!partial) nupLsSetNum(NUP_LS.lastauto, now())
    nupStartDownload()
  } else if (partial || nupAutoOn() || nupOld(descriptor)) {
    gate ??= setTimeout(async () => {
      gate = undefined
      const status = await nupNative.status()
      if (!status.error) nup.status = status
      nupMaybeAutoStart()
    }, NUP_GATE_RECHECK_MS)
  }
}

export function nupManualDownload(): void {
  if (!nup.job) return
  device.set(NUP_LS.manual, nup.job.file)
  nupBoost()
  nupStartDownload()
}

const checks = job({
  name: 'failed update',
  needs: 'client',
  due: () => (nup.state === 'failed' && nupAutoOn() ? ['check'] : []),
  run(item) {
    checks.later(item, AGAIN)
    return nupCheckNow()
  },
})

export function nupRetryFailed(): void {
  if (nup.state !== 'failed') checks.soon('check')
  else if (!checks.refusals('check')) checks.later('check', AGAIN)
}

let greeted = false

/** Once after a start: whoever pressed Install wants to know that it worked. */
export function nupCheckUpdated(): void {
  if (greeted || !nup.status) return
  greeted = true
  const pending = device.get(NUP_LS_PENDING)
  if (!pending || pending !== nup.status.name) return
  device.remove(NUP_LS_PENDING)
  toast(t('upd.updated', { v: pending }))
}
