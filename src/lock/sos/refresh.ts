/**
 * Keeps the alert fresh: the contact's keys change every week, and one that was sealed long ago no longer opens. Each try
 * may tell a relay who looks whom up, so there is one at a time, and never a fast loop.
 */
import { Ends } from '../../base/ends.ts'
import { toast } from '../../base/screens.ts'
import { signal } from '../../base/signal.ts'
import { t } from '../../base/text.ts'
import { HOUR_MS, MINUTE_MS, now } from '../../base/time.ts'
import { anyReady, serversSaved } from '../../net/index.ts'
import { amSecondary } from '../../vault/index.ts'
import { cardAt, isUntried, sosLegacyCheck, sosTarget, type SosLegacy } from './address.ts'
import { bakeSos, sosGuard } from './bake.ts'
import { callOn } from './left.ts'
import { loadSos, migrateSos, sosRun } from './record.ts'

const SOS_RETRY_MS = [15_000, MINUTE_MS, 5 * MINUTE_MS, 30 * MINUTE_MS, 6 * HOUR_MS]
const FIRST_MS = 5000
const CONTACT_MS = 1500

/** What the person is shown of the alert may have changed. */
export const sosChanged = signal<void>()

let step = 0
let pending: { timer: ReturnType<typeof setTimeout>; due: number } | undefined
let running: Promise<void> | undefined
let tries = 0

/** For whoever looks inside. */
export const retries = () => ({ n: step, inMs: pending ? Math.max(0, pending.due - now()) : null, tries })

/** With `ms` the back-off starts over. */
function sosRefreshSoon(ms?: number): void {
  const wait = ms ?? SOS_RETRY_MS[Math.min(step, SOS_RETRY_MS.length - 1)]!
  step = ms === undefined ? step + 1 : 0
  const due = now() + wait
  if (pending && pending.due <= due) return
  clearTimeout(pending?.timer)
  pending = {
    due,
    timer: setTimeout(() => {
      pending = undefined
      void refreshSos()
    }, wait),
  }
}

/** A call while one runs gets that one. Never raises. */
export function refreshSos(): Promise<void> {
  running ??= refresh().catch(() => {}).finally(() => {
    running = undefined
  })
  return running
}

async function refresh(): Promise<void> {
  const record = loadSos({ soft: true })
  const legacy = record?.addr ? sosLegacyCheck(record) : null
  sosChanged.emit()
  if (!record?.addr || legacy === 'bare' || amSecondary()) return
  // Whoever opens Zelna for minutes at a time would else go on with an alert that no longer opens.
  if (!anyReady('idCh')) return sosRefreshSoon()
  tries++
  const baked = await bakeSos(record.addr, record.msg ?? '', sosGuard(record))
  if ('stale' in baked && baked.stale) return sosChanged.emit()
  if (baked.ok) {
    if (isUntried(loadSos({ soft: true }) ?? {})) sosRefreshSoon()
    else step = 0
    sosRun.rebindErr = ''
    if (legacy) toast(t('sos.rebound'))
  } else {
    // The old one stays in its place.
    sosRun.rebindErr = !baked.net && anyReady('idCh') ? baked.err.replace(/[.!]+$/, '') : ''
    sosRefreshSoon()
  }
  sosChanged.emit()
}

let last: { legacy: SosLegacy; target?: string; untried?: boolean } = { legacy: null }

/** Without the network. True when there is news: somebody's full address, another queue or other keys of theirs. */
function look(): boolean {
  const before = last
  const record = loadSos({ soft: true })
  const card = record?.made && record.addr ? cardAt(record.addr) : null
  last = { legacy: sosLegacyCheck(record), untried: !!record && isUntried(record), ...(card && { target: sosTarget(card) }) }
  if (last.target !== before.target) sosChanged.emit()
  return (before.legacy === 'bare' && last.legacy === 'rebind') || (last.untried && !before.untried)
    || (!!last.target && last.target !== before.target && last.target !== record?.made)
}

/** Once the account is loaded. Gives the end. */
export function startSos(): () => void {
  migrateSos()
  void callOn()
  look()
  sosChanged.emit()
  const ends = new Ends()
  ends.after(FIRST_MS, refreshSos)
  ends.every(6 * HOUR_MS, refreshSos)
  // A contact was added, or told its queue.
  ends.every(MINUTE_MS, () => look() && sosRefreshSoon(CONTACT_MS))
  // The alert goes to the relays that it names.
  ends.add(serversSaved.on(() => sosRefreshSoon(CONTACT_MS)), () => clearTimeout(pending?.timer))
  return () => ends.end()
}
