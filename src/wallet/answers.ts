/** Why something of money did not happen, in a word that the screens have a sentence for. */
import { messageOf } from '../base/errors.ts'
import { WARN, type Warning } from './account/account.ts'

export type Failed = { err: string; warn?: Warning; available?: number; total?: number; until?: number }

/** In this order: the first that fits. */
const WORDS: readonly (readonly [RegExp, string])[] = [
  [/^readonly$/, 'readonly'], [/^newer$/, 'newer'], [/NotConfirmed/, 'confirm'], [/:Amount/, 'amount'], [/:Memo/, 'memo'], [/ScanPending/, 'scanning'],
  [/AlreadyUsed/, 'used'], [/TooSmall/, 'small'], [/NotFound|NotFinal|NoRoot|BadPath/, 'sync'],
  [/BadCode|WrongCode|GiftCode|RewardAddress|^code:|:BindSeed/, 'bad'],
]

/** What the way out says when nobody took it: nothing has left then. */
const ROAD: Readonly<Record<string, string>> = {
  noEntry: 'noEntry', offline: 'noNet', busy: 'netBusy', stale: 'noBlocks', noReceiver: 'noReceiver', hostile: 'relayBad',
}

export function failureOf(error: unknown): Failed {
  const text = messageOf(error)
  const code = ROAD[(error as { code?: string } | undefined)?.code ?? '']
  if (code) return { err: code }
  const [, name] = /NeedConsent\((\w+)\)/.exec(text) ?? []
  if (name) return { err: 'consent', warn: name.replace(/(?!^)[A-Z]/g, '_$&').toLowerCase() as Warning }
  const [, available, total] = /Insufficient \{ available_now: (\d+), total: (\d+)/.exec(text) ?? []
  if (total) return { err: 'insufficient', available: Number(available), total: Number(total) }
  const [, until] = /Wait \{ until: (\d+)/.exec(text) ?? []
  if (until) return { err: 'wait', until: Number(until) }
  const word = WORDS.find(([form]) => form.test(text))?.[1]
  // What nobody foresaw has to be found by somebody.
  if (!word && text !== 'wiped') console.warn('Zelna: wallet:', text.slice(0, 120))
  return { err: word ?? 'generic' }
}

export const ackBits = (agreed: readonly Warning[] = []): number => agreed.reduce((bits, warning) => bits | (WARN[warning] ?? 0), 0)
