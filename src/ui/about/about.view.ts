/** What is running here. Opening it asks no relay anything: the versions are those already heard. */
import { t } from '../../base/text.ts'
import { now, since } from '../../base/time.ts'
import { CLIENT_VERSION } from '../../base/version.ts'
import { closeModal, el, openModal } from '../../kit/index.view.ts'
import { relays, versionHeard } from '../../net/index.ts'

/** Within this of the one before a press counts on. */
const TAP_GAP_MS = 1200

/** The diagnosis has no button: twenty presses on the version open it, or ten on the sign. */
export function wireAbout(openDiagnosis: () => void): void {
  const hidden = (target: Element | null | undefined, presses: number): void => {
    let count = 0
    let last = 0
    target?.addEventListener('click', () => {
      count = since(last) <= TAP_GAP_MS ? count + 1 : 1
      last = now()
      if (count < presses) return
      count = 0
      closeModal('mAbout')
      openDiagnosis()
    })
  }
  hidden(el('verSect'), 20)
  hidden(el('mAbout')?.querySelector('.mark'), 10)
  versionHeard.on(paintServers)
}

export function openAbout(): void {
  const client = el('verClient')
  if (client) client.textContent = CLIENT_VERSION
  paintServers()
  openModal('mAbout')
}

function paintServers(): void {
  const servers = el('aboutServers')
  if (servers) servers.textContent = relayVersions(relays.map((relay) => relay.relVer?.ver))
}

/** Each version with its number of relays, the newest first; those that said nothing yet come last. */
function relayVersions(versions: readonly (string | undefined)[]): string {
  const counts = new Map<string, number>()
  for (const version of versions) if (version) counts.set(version, (counts.get(version) ?? 0) + 1)
  const silent = versions.filter((version) => !version).length
  const lines = [...counts].sort(([a], [b]) => b.localeCompare(a, undefined, { numeric: true })).map(([version, count]) => `${version} ×${count}`)
  if (silent) lines.push(`${t('ver.unknown')} ×${silent}`)
  return lines.join(' · ') || '—'
}
