/** The updater in the sheet of updates: where it stands, and what one may do about it. */
import { html, nothing, render } from 'lit-html'
import { fmtSize } from '../base/sizes.ts'
import { t } from '../base/text.ts'
import { sleep } from '../base/time.ts'
import { CLIENT_VERSION } from '../base/version.ts'
import { el, icon, make } from '../kit/index.view.ts'
import { nupPollVersion, relays } from '../net/index.ts'
import { nupInstall } from './install.ts'
import { nupCheckNow } from './offer.ts'
import { nupManualDownload, nupMaybeAutoStart } from './policy.ts'
import { NUP_LS, nupAutoOn, nupLsSetBool } from './settings.ts'
import { nup, nupBoost } from './state.ts'

/** Answers of relays land meanwhile. */
const ANSWERS_MS = 1200

/** What the last look at the relays found. */
let reach: 'offline' | 'connecting' | 'online' = 'offline'
const MARKS = { offline: ['nupNetOffline', 'relay'], connecting: ['nupNetConnecting', 'refresh'], online: ['nupNetOnline', 'relay'] } as const

export async function nupManualCheck(): Promise<void> {
  reach = 'connecting'
  nupRenderSection()
  const up = relays.filter(({ anonCh }) => anonCh.ready())
  for (const relay of up) void nupPollVersion(relay)
  await sleep(ANSWERS_MS)
  await nupCheckNow()
  nupMaybeAutoStart()
  reach = relays.some(({ anonCh }) => anonCh.ready()) ? 'online' : 'offline'
  nupRenderSection()
}

function nupStatusText(): string {
  const { descriptor, progress } = nup
  const { version: v, size } = descriptor ?? {}
  if (nup.installing) return t('upd.preparing')
  if (nup.checking) return t('upd.checking')
  switch (nup.state) {
    case 'ready': return `${t('upd.ready', { v })} · ${t('upd.restart_note')}`
    case 'downloading': return t('upd.downloading', { p: progress?.total ? Math.floor((100 * progress.got) / progress.total) : 0 })
    case 'offered': return t('upd.avail_size', { v, size: fmtSize(size) })
    case 'outdated': return t('upd.outdated', { v })
    case 'failed': return nup.spaceNeed ? t('upd.space', { size: fmtSize(nup.spaceNeed) }) : t('upd.failed', { v })
    default: return t(nup.verifyFailed ? 'upd.verify_failed' : nup.status?.manifest?.expired ? 'upd.stale' : 'upd.none')
  }
}

function check(): void {
  nupBoost()
  void nupManualCheck()
}

function switchAuto({ target }: Event): void {
  nupLsSetBool(NUP_LS.auto, (target as HTMLInputElement).checked)
  setTimeout(nupMaybeAutoStart)
}

export function nupRenderSection(): void {
  const card = el('mUpdate')?.querySelector('.card')
  if (!card) return
  let section = el('nupSection')
  if (!section) {
    section = make('div', 'updates')
    section.id = 'nupSection'
    card.append(section)
  }
  const [mark, drawing] = MARKS[reach]
  const canFetch = nup.job && !nup.installing && (nup.state === 'offered' || nup.state === 'outdated')
  const ready = nup.state === 'ready' && !nup.installing
  render(html`
    <div class="group">
      <div class="row">
        <span id="nupNetGfx" class=${reach}><span id=${mark}>${icon(drawing)}</span></span>
        <div class="words">
          <span id="nupStatusLine" role="status">${nupStatusText()}</span>
          <span>${t('upd.installed')}: <span id="nupInstalled">${nup.status?.name || CLIENT_VERSION}</span></span>
        </div>
      </div>
      <label class="row">
        <span class="words"><span>${t('upd.auto')}</span><span>${t('upd.auto_hint')}</span></span>
        <input class="switch" type="checkbox" role="switch" id="nupAuto" .checked=${nupAutoOn()} @change=${switchAuto}>
      </label>
    </div>
    <div class="actions">
      <button type="button" class="btn ${ready || canFetch ? 'quiet' : ''}" id="btnNupCheck" ?disabled=${nup.checking || nup.installing} @click=${check}>${t('upd.check')}</button>
      ${canFetch ? html`<button type="button" class="btn primary" id="btnNupDownload" @click=${nupManualDownload}>${t('upd.download')}</button>` : nothing}
      ${ready ? html`<button type="button" class="btn primary" id="btnNupInstall" @click=${() => void nupInstall()}>${t('upd.install')}</button>` : nothing}
    </div>`, section)
}
