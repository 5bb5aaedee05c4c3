/** Relays that somebody else shared join the own list. None is replaced, and none leaves it. */
import { uiAlert } from '../base/screens.ts'
import { signal } from '../base/signal.ts'
import { t } from '../base/text.ts'
import { bringUpAll } from './pool.ts'
import { currentServersText, parseServers, saveServers } from './servers.ts'
import type { RelaySpec } from './types.ts'

/** A list only grows to this by what others share. */
const MOST = 32

/** The list changed under whoever shows it. */
export const serversMerged = signal()

/** What of an offered list is new, as far as there is room. */
export function newServers(own: readonly RelaySpec[], offered: readonly RelaySpec[]): { fresh: RelaySpec[]; added: RelaySpec[] } {
  const known = new Set(own.map(({ url }) => url))
  const fresh = offered.filter(({ url }) => !known.has(url))
  return { fresh, added: fresh.slice(0, Math.max(0, MOST - own.length)) }
}

export async function mergeImportedServers(text: string): Promise<void> {
  const offered = parseServers(text)
  if (!offered.length) return uiAlert(t('ox.noValidServers'))
  const own = parseServers(currentServersText())
  const { fresh, added } = newServers(own, offered)
  if (!fresh.length) return uiAlert(t('ox.allServersExist'))
  if (!added.length) return uiAlert(t('ox.serversFull', { max: MOST }))

  // Each line as it is dialled: a token of an own one stays.
  const merged = [...own, ...added].map(({ dial }) => dial).join('\n')
  if (!saveServers(merged)) return undefined
  void bringUpAll(merged)
  serversMerged.emit()
  return uiAlert(t('toast.serversAdded', { added: added.length, total: own.length + added.length }))
}
