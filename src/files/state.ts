import { established } from '../messaging/index.ts'
import { state } from '../state/state.ts'
import type { Message } from '../state/types.ts'
import { recordOf } from './records.ts'
import { isFetching, isFull, isKept, isTrusted } from './receiving/download.ts'
import { fileRelays } from './relays.ts'
import { standstillOf } from './sending/queue.ts'
import type { FileState, Waits } from './types.ts'

/** Cheap: asked for each file bubble at each repaint. */
export function fileState(m: Message): FileState {
  if (m.failed) return { kind: 'failed' }
  if (m.prog !== undefined) return { kind: 'sending', percent: m.prog, ...waiting(uploadWaits(m)) }
  if (m.file?.id) return { kind: 'here' }
  if (!isKept(m)) return { kind: 'gone' }
  if (m.f2bad) return { kind: 'damaged' }
  if (!isTrusted(m)) return { kind: 'stranger' }
  if (isFull(m)) return { kind: 'full' }
  if (isFetching(m)) return { kind: 'fetching', percent: m.dlProg ?? 0, ...waiting(fileRelays().length ? undefined : 'relay') }
  if (m.dlGone) return { kind: 'missing' }
  return m.f2p ? { kind: 'partial', have: Number(m.f2p), of: Number(m.loc!['n']) } : { kind: 'offered' }
}

const waiting = (waits: Waits | undefined): { waits?: Waits } => (waits ? { waits } : {})

function uploadWaits(m: Message): Waits | undefined {
  const record = recordOf(m.id)
  if (!record) return undefined
  if (record.ph === 1 && !record.k.startsWith('g:') && state.contacts[record.k] && !established(record.k)) return 'session'
  return standstillOf(record)
}
