/** The one strip at the top of the page for news of releases. Whoever comes first has it. */
import { html, render } from 'lit-html'
import { t } from '../../base/text.ts'
import { el } from '../../kit/index.view.ts'
import { checkRelease, REL_RECHECK_MS, type Loss } from './release.ts'

export function releaseBanner(
  kind: string, msgKey: string, actId: string, actKey: string, onAct: (banner: HTMLElement) => unknown,
): HTMLElement | null {
  if (el('relWarn')) return null
  const banner = document.createElement('div')
  banner.id = 'relWarn'
  banner.dataset.kind = kind
  banner.setAttribute('role', 'alert')
  render(html`
    <p>${t(msgKey)}</p>
    <div class="choices">
      <button type="button" class="btn" id=${actId} @click=${() => onAct(banner)}>${t(actKey)}</button>
      <button type="button" class="btn quiet" id="relDismiss" @click=${() => banner.remove()}>${t('rel.dismiss')}</button>
    </div>`, banner)
  document.body.append(banner)
  makeRoom(banner)
  return banner
}

let sizes: ResizeObserver | undefined
/** The client begins below the strip for as long as it is there. Also for one that another owner puts up. */
export function makeRoom(banner: HTMLElement): void {
  sizes ??= new ResizeObserver(([entry]) => {
    // Nothing once it has left the page.
    document.documentElement.style.setProperty('--relH', `${(entry!.target as HTMLElement).offsetHeight}px`)
  })
  sizes.observe(banner)
}

export function releaseMismatchWarn(paths: readonly string[]): void {
  console.warn('Zelna: signed release manifest does not match loaded assets', paths)
  // A plain reload: the worker then has its last verified copy to go back to.
  const banner = releaseBanner('mismatch', 'rel.mismatch', 'relReload', 'rel.reload', () => location.reload())
  if (banner) banner.title = paths.join('\n')
}

export function releaseUnverifiedWarn(why: Loss): void {
  console.warn('Zelna: signed release manifest unavailable or unverifiable after a verified baseline —', why)
  const banner = releaseBanner('unverified', 'rel.unverified', 'relRetry', 'rel.retry', (shown) => {
    shown.remove()
    void verifyReleaseManifestPage(true)
  })
  if (banner) banner.dataset.why = why
}

export async function verifyReleaseManifestPage(again = false): Promise<void> {
  try {
    const finding = await checkRelease(loadedFiles())
    if (finding.kind === 'mismatch') releaseMismatchWarn(finding.paths)
    if (finding.kind !== 'lost') return
    if (again) releaseUnverifiedWarn(finding.why)
    else setTimeout(() => void verifyReleaseManifestPage(true), REL_RECHECK_MS)
  } catch {
    // A warning that cannot be given stops nobody.
  }
}

/** What the browser compared with a digest of the page before it ran. */
function loadedFiles(): Map<string, string> {
  const found = new Map<string, string>()
  const add = (address: string, digest: string): void => {
    if (URL.canParse(address, location.href)) found.set(new URL(address, location.href).pathname, digest)
  }
  for (const file of document.querySelectorAll<HTMLScriptElement | HTMLLinkElement>('script[integrity][src], link[integrity][href]')) {
    add('src' in file ? file.src : file.href, file.integrity.trim())
  }
  const map = JSON.parse(document.querySelector('script[type=importmap]')?.textContent || '{}') as { integrity?: Record<string, string> }
  for (const [path, digest] of Object.entries(map.integrity ?? {})) add(path, digest)
  return found
}
