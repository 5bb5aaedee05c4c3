import { established } from '../messaging/index.ts'
import { state } from '../state/state.ts'
import type { Message } from '../state/types.ts'
import { now } from '../base/time.ts'
import { recordOf } from './records.ts'
import { F2_TTL_MS, isFetching, isFull, isTrusted } from './receiving/download.ts'
import { fileRelays } from './relays.ts'
import { standstillOf } from './sending/queue.ts'
import type { FileLink, FileState, Waits } from './types.ts'

/** Cheap: asked for each file bubble at each repaint. */
export function fileState(m: Message): FileState {
  if (m.failed) return { kind: 'failed' }
  if (m.prog !== undefined) return { kind: 'sending', percent: m.prog, ...waiting(uploadWaits(m)) }
  const link = m.loc as FileLink | undefined
  if (m.file?.id || !link?.fm) return m.file?.id ? { kind: 'here' } : { kind: 'gone' }
  if (now() - m.ts > F2_TTL_MS) return { kind: 'gone' }
  if (m.f2bad) return { kind: 'damaged' }
  if (!isTrusted(m)) return { kind: 'stranger' }
  if (isFull(m)) return { kind: 'full' }
  if (isFetching(m)) return { kind: 'fetching', percent: m.dlProg ?? 0, ...waiting(fileRelays().length ? undefined : 'relay') }
  if (m.dlGone) return { kind: 'missing' }
  return m.f2p ? { kind: 'partial', have: Number(m.f2p), of: link.n } : { kind: 'offered' }
}

const waiting = (waits: Waits | undefined): { waits?: Waits } => (waits ? { waits } : {})

function uploadWaits(m: Message): Waits | undefined {
  const record = recordOf(m.id)
  if (!record) return undefined
  if (record.ph === 1 && !record.k.startsWith('g:') && state.contacts[record.k] && !established(record.k)) return 'session'
  return standstillOf(record)
}
