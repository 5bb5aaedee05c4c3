import { accountTravels } from '../../backup/index.ts'
import { signal } from '../../base/signal.ts'
import { t } from '../../base/text.ts'
import { CLIENT_VERSION } from '../../base/version.ts'
import { callChanged, callUp } from '../../calls/index.ts'
import { el, openModal, showText } from '../../kit/index.view.ts'
import { holdsChanged } from '../../lock/index.ts'
import { inShell } from '../shell.ts'
import { releaseBanner, verifyReleaseManifestPage } from './banner.view.ts'
import { fetchNewest, newerRelease } from './update.ts'

const opened = signal()
/** A shell has more to say there. */
export const onOpenUpdate = opened.on

export function openUpdate(): void {
  const version = el('clientVer')
  if (version) version.textContent = CLIENT_VERSION
  // The shells bring the page along.
  el('webUpdateBlock')?.toggleAttribute('hidden', inShell())
  opened.emit()
  openModal('mUpdate')
}

/** Ends in a reload, or says that nothing came and gives the button back. */
async function forceUpdate(button: HTMLButtonElement): Promise<void> {
  const label = button.firstElementChild ?? button
  const failed = el('updateFailed')
  if (failed) failed.textContent = ''
  button.disabled = true
  showText(label, 'set.updating')
  if (await fetchNewest().catch(() => false)) return void setTimeout(() => location.reload(), 200)
  button.disabled = false
  showText(label, 'set.update_now')
  if (failed) failed.textContent = t('set.update_failed')
}

/** After the start, which has enough to do. */
const FIRST_CHECK_MS = 4000
/** A client that is never closed hears of a release when somebody comes back to it, at most this often. */
const OFFER_EVERY_MS = 3_600_000

export function watchReleases(): void {
  if (inShell()) return
  el('btnForceUpdate')?.addEventListener('click', ({ currentTarget }) => void forceUpdate(currentTarget as HTMLButtonElement))
  setTimeout(() => void verifyReleaseManifestPage(), FIRST_CHECK_MS)
  callChanged.on(heedWork)
  holdsChanged.on(heedWork)
  let last = performance.now()
  // Opened without a network, the client may be older than what the site has.
  addEventListener('online', () => void offerUpdate())
  document.addEventListener('visibilitychange', () => {
    if (document.hidden || performance.now() - last < OFFER_EVERY_MS) return
    last = performance.now()
    void offerUpdate()
  })
}

const OFFER = 'nup-web'
/** Its press would cut off whoever talks, and a copy of the account that is being made. */
const wouldCut = (): boolean => callUp() || accountTravels()
let waitsForWork = false

function heedWork(): void {
  const offer = el('relWarn')
  if (wouldCut() && offer?.dataset['kind'] === OFFER) {
    offer.remove()
    waitsForWork = true
  } else if (!wouldCut() && waitsForWork) {
    waitsForWork = false
    void offerUpdate()
  }
}

async function offerUpdate(): Promise<void> {
  const running = document.querySelector('script[type=importmap]')?.textContent
  if (!running || !(await newerRelease(running))) return
  waitsForWork = wouldCut()
  if (waitsForWork) return
  releaseBanner(OFFER, 'upd.web', 'nupBAct', 'set.update_now', () => {
    openUpdate()
    el('btnForceUpdate')?.click()
  })
}
