/** What is running here. Opening it asks no relay anything: the versions are those already heard. */
import { t } from '../../base/text.ts'
import { CLIENT_VERSION } from '../../base/version.ts'
import { el, openModal } from '../../kit/index.view.ts'
import { relays } from '../../net/index.ts'

export function openAbout(): void {
  const client = el('verClient')
  if (client) client.textContent = CLIENT_VERSION
  const servers = el('aboutServers')
  if (servers) servers.textContent = relayVersions(relays.map((relay) => relay.relVer?.ver))
  openModal('mAbout')
}

/** Each version with its number of relays; those that said nothing yet come last. */
export function relayVersions(versions: readonly (string | undefined)[]): string {
  const counts = new Map<string, number>()
  for (const version of versions) if (version) counts.set(version, (counts.get(version) ?? 0) + 1)
  const silent = versions.filter((version) => !version).length
  const lines = [...counts].map(([version, count]) => `${version} ×${count}`)
  if (silent) lines.push(`${t('ver.unknown')} ×${silent}`)
  return lines.join(' · ') || '—'
}
