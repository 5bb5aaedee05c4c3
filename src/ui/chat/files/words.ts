/** What a file message says of itself, and the one thing that can be done about it. */
import { fmtSize } from '../../../base/sizes.ts'
import { t } from '../../../base/text.ts'
import { fileState, type FileState, type Waits } from '../../../files/index.ts'
import type { Message } from '../../../state/types.ts'

const WAITS: Record<Waits, string> = {
  relay: 'file.reconnecting', session: 'file.waitsSession', ready: 'file.preparing', turn: 'file.waitsTurn', share: 'file.waitsShare',
  servers: 'file.waitsServers', room: 'file.waitsRoom',
}

export function statusWords(m: Message, state: FileState = fileState(m)): string {
  switch (state.kind) {
    // What failed says so beside its time, and has a button there.
    case 'failed': return m.noRetry ? t('file.retryGone') : fmtSize(m.file?.size)
    case 'here':
    case 'offered': return fmtSize(m.file?.size)
    case 'sending': return state.waits ? t(WAITS[state.waits]) : t('file.sending', { pct: state.percent })
    case 'fetching': return state.waits ? t(WAITS[state.waits]) : t('file.downloading', { pct: state.percent })
    case 'partial':
      if (!state.have) return t('file.notYet')
      return t(state.wanted ? 'file2.partial' : 'file.stopped', { got: state.have, n: state.of })
    case 'full': return t('file.noRoom')
    case 'damaged': return t('file2.damaged')
    case 'stranger': return t('file.stranger')
    case 'missing': return t('file.fileRetry')
    case 'gone': return t('file2.gone')
    default: return state satisfies never
  }
}

/** A press gets the file, or what is left of it. */
export const canFetch = ({ kind }: FileState): boolean =>
  kind === 'offered' || kind === 'partial' || kind === 'full' || kind === 'damaged' || kind === 'missing'
