import { established } from '../messaging/index.ts'
import { state } from '../state/state.ts'
import type { Message } from '../state/types.ts'
import { fateOf } from '../store/index.ts'
import { amSecondary } from '../vault/index.ts'
import { f2, recordOf } from './records.ts'
import { isKept, isMissing, runOf } from './receiving/download.ts'
import { isSpent } from './receiving/drain.ts'
import { isTrusted } from './receiving/trust.ts'
import { fileRelays } from './relays.ts'
import { isPreparing } from './sending/send.ts'
import { standstillOf } from './sending/queue.ts'
import type { FileState, Waits } from './types.ts'

/** Cheap: asked for each file bubble at each repaint. */
export function fileState(m: Message): FileState {
  const fate = fateOf(m)
  if (fate === 'stopped') return { kind: 'failed' }
  if (fate === 'uploads') return { kind: 'sending', percent: m.prog!, ...waiting(uploadWaits(m)) }
  if (m.file?.id) return { kind: 'here' }
  if (!isKept(m)) return { kind: 'gone' }
  const { trouble, wanted = false, have = 0, of = 1 } = f2.downloads[m.id] ?? {}
  if (trouble === 'damaged') return { kind: 'damaged' }
  if (!isTrusted(m)) return { kind: 'stranger' }
  if (trouble === 'full') return { kind: 'full' }
  const run = runOf(m)
  const waits = run || wanted ? fetchWaits(!!run?.queued) : undefined
  if (run || waits) return { kind: 'fetching', percent: Math.min(99, Math.round((100 * have) / of)), ...waiting(waits) }
  if (isMissing(m)) return { kind: 'missing' }
  return have || wanted ? { kind: 'partial', have, of, wanted } : { kind: 'offered' }
}

function fetchWaits(queued: boolean): Waits | undefined {
  // Another tab fetches, and has the relays.
  if (amSecondary()) return undefined
  const relays = fileRelays()
  if (!relays.length) return 'relay'
  if (relays.every(isSpent)) return 'share'
  return queued ? 'turn' : undefined
}

const waiting = (waits: Waits | undefined): { waits?: Waits } => (waits ? { waits } : {})

function uploadWaits(m: Message): Waits | undefined {
  const record = recordOf(m.id)
  if (!record) return isPreparing(m) ? 'ready' : undefined
  if (record.ph === 1 && !record.k.startsWith('g:') && state.contacts[record.k] && !established(record.k)) return 'session'
  return standstillOf(record)
}
