/**
 * The shells of Linux and macOS carry no updater. They look at the product's site for the publisher's signed word on the newest
 * release, and lead to its package; nothing is installed from here.
 */
import { html, nothing, render } from 'lit-html'
import { b64dec } from '../base/base64.ts'
import { toast } from '../base/screens.ts'
import { shell } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { HOUR_MS } from '../base/time.ts'
import { CLIENT_VERSION } from '../base/version.ts'
import { siteOrigin } from '../contacts/index.ts'
import { RELEASE_SIGN_PUB, verify_release_manifest } from '../core/index.ts'
import { copyText, el, icon, make } from '../kit/index.view.ts'
import { overlayOnly } from '../net/index.ts'

const FIRST_MS = 15_000
const EVERY_MS = 6 * HOUR_MS

const LINUP_DEB_URL = (): string => `${siteOrigin()}/download/Zelna-Setup-amd64.deb`
export const linUpdPlatform = (): boolean => shell()?.platform === 'desktop' && shell()?.system !== 'windows'

/** Part by part, as numbers: 1.10 comes after 1.9, and 1.2 is 1.2.0. */
function linUpdNewer(release: string, current: string): boolean {
  const [theirs, ours] = [release, current].map((text) => text.trim().split('.').map((part) => parseInt(part, 10) || 0)) as [number[], number[]]
  for (let at = 0; at < Math.max(theirs.length, ours.length); at++) {
    const difference = (theirs[at] ?? 0) - (ours[at] ?? 0)
    if (difference) return difference > 0
  }
  return false
}

const shown = { status: (): string => t('upd.none'), busy: false, offered: false, failed: false }
/** Told once for each version. */
let told = ''

async function newest(): Promise<string> {
  const answer = (await shell()!.call('zelna_site_release')) as { json?: string; sig?: string; error?: string } | undefined
  if (!answer || answer.error) throw new Error('no answer')
  const { product, assets } = verify_release_manifest(RELEASE_SIGN_PUB, b64dec(answer.json ?? ''), b64dec(answer.sig ?? ''))
  if (!product || !assets) throw new Error('no release')
  return product
}

/** `background`: nobody asked. */
export async function linUpdCheck(background = false): Promise<void> {
  if (!linUpdPlatform() || shown.busy) return
  shown.offered = shown.failed = false
  if (overlayOnly()) {
    if (!background) shown.status = () => t('upd.site_yggonly')
    return linUpdRender()
  }
  shown.busy = true
  shown.status = () => t('upd.checking')
  linUpdRender()
  try {
    const v = await newest()
    shown.offered = linUpdNewer(v, CLIENT_VERSION)
    shown.status = () => (shown.offered ? t('upd.outdated', { v }) : t('upd.none'))
    if (shown.offered && background && told !== v) {
      told = v
      toast(shown.status())
    }
  } catch {
    shown.failed = true
    shown.status = () => t('upd.verify_failed')
  }
  shown.busy = false
  linUpdRender()
}

const linUpdCopy = async (): Promise<void> => toast((await copyText(LINUP_DEB_URL())) ? t('wl.copied') : LINUP_DEB_URL())

async function fetchPackage(): Promise<void> {
  const answer = (await shell()!.call('zelna_open_download').catch(() => ({ error: 'io' }))) as { error?: string } | undefined
  if (answer?.error) await linUpdCopy()
}

function linUpdRender(): void {
  const card = el('mUpdate')?.querySelector('.card')
  if (!card) return
  let block = el('linUpd')
  if (!block) {
    block = make('div', 'updates')
    block.id = 'linUpd'
    card.append(block)
  }
  render(html`
    <div class="group">
      <div class="row">
        ${icon('refresh')}
        <div class="words">
          <span id="linUpdStatus" role="status">${shown.status()}</span>
          <span>${t('upd.installed')}: <span id="linUpdInstalled">${CLIENT_VERSION}</span></span>
        </div>
      </div>
    </div>
    <div class="actions">
      ${shown.offered || shown.failed ? html`<button type="button" class="btn quiet" id="linUpdCopy" @click=${linUpdCopy}>${t('gate.copy')}</button>` : nothing}
      <button type="button" class="btn ${shown.offered ? 'quiet' : ''}" id="linUpdBtn" ?disabled=${shown.busy} @click=${() => void linUpdCheck()}>${t('upd.check')}</button>
      ${shown.offered ? html`<button type="button" class="btn primary" id="linUpdGet" @click=${fetchPackage}>${t('upd.download')}</button>` : nothing}
    </div>`, block)
}

export function linUpdBoot(): void {
  setTimeout(() => void linUpdCheck(true), FIRST_MS)
  setInterval(() => void linUpdCheck(true), EVERY_MS)
}
