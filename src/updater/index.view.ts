/**
 * Releases of the shells. Loaded in a shell alone. Read offer.ts first: how a release is found; download/pump.ts fetches it,
 * policy.ts says when, and install.ts hands it over.
 */
import { MINUTE_MS, now, since } from '../base/time.ts'
import { callChanged, callUp } from '../calls/index.ts'
import { adoptStyle, el } from '../kit/index.view.ts'
import { holdsChanged } from '../lock/index.ts'
import { versionHeard, versionsAsked } from '../net/index.ts'
import { leadFromAbout, onOpenUpdate, openUpdate } from '../platform/index.view.ts'
import { nupRenderBanner } from './banner.view.ts'
import { nupStallCheck } from './download/pump.ts'
import { nupActive } from './native.ts'
import { nupCheckNow, nupMaybeNewer } from './offer.ts'
import { nupCheckUpdated, nupMaybeAutoStart, nupRetryFailed } from './policy.ts'
import { nupManualCheck, nupRenderSection } from './section.view.ts'
import { NUP_LS, nupLsNum } from './settings.ts'
import { linUpdBoot, linUpdCheck, linUpdPlatform } from './site.view.ts'
import { heedCalls, nup, onNupChange } from './state.ts'
import css from './updates.css?inline'

const FIRST_MS = 6000
const ANSWERS_MS = 5000
const NUP_VIS_REPOLL_MS = 30 * MINUTE_MS

export function startUpdater(): void {
  if (!nupActive() && !linUpdPlatform()) return
  adoptStyle(css)
  // A wide window has no list of everything: the way leads by what is said about the client.
  leadFromAbout('btnAboutUpd', 'set.update', openUpdate)
  if (nupActive()) startNup()
  else {
    linUpdBoot()
    onOpenUpdate(() => void linUpdCheck())
  }
}

function startNup(): void {
  nup.snoozeUntil = nupLsNum(NUP_LS.snooze)
  setInterval(nupStallCheck, MINUTE_MS)
  setTimeout(() => void nupCheckNow(), FIRST_MS)
  const isOpen = (): boolean => !!el('mUpdate')?.classList.contains('show')
  // A step that fails keeps none of the others.
  for (const follow of [nupRetryFailed, nupCheckUpdated, nupRenderBanner, () => isOpen() && nupRenderSection(), nupMaybeAutoStart]) onNupChange(follow)
  heedCalls(callUp)
  callChanged.on(nupRenderBanner)
  holdsChanged.on(nupRenderBanner)
  onOpenUpdate(nupRenderSection)
  versionHeard.on(nupMaybeNewer)
  versionsAsked.on(() => void setTimeout(() => void nupCheckNow(), ANSWERS_MS))
  // In another language now.
  new MutationObserver(() => {
    nupRenderBanner()
    if (isOpen()) nupRenderSection()
  }).observe(document.documentElement, { attributeFilter: ['lang'] })

  let looked = now()
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) return
    nupRenderBanner()
    if (since(looked) <= NUP_VIS_REPOLL_MS) return
    looked = now()
    void nupManualCheck()
  })
}
