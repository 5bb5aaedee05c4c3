/** What happened to this account's money. It lies in the sealed record alone, and not at all where somebody turned it off. */
import { namesRecord } from '../names/index.ts'
import { amountText } from '../registry/money/index.ts'
import { DEAD_S, endOf } from './account/account.ts'
import type { OwnNote } from './account/notes.ts'
import type { HistoryLine } from './record.ts'
import { seconds, type Wallet } from './wallet.ts'

const MOST = 500

export const isHistoryOn = (): boolean => namesRecord().nsW2Hist !== false

export function note(wallet: Wallet, line: Omit<HistoryLine, 'id' | 'at'>): void {
  if (!isHistoryOn()) return
  const id = (wallet.kept.x.at(-1)?.id ?? 0) + 1
  wallet.kept.x = [...wallet.kept.x, { id, at: seconds(), ...line }].slice(-MOST)
}

const KINDS = { refund: 'refund', reward: 'reward' } as const
export function noteIncome(wallet: Wallet, notes: readonly OwnNote[]): void {
  for (const { pocket, v, memo } of notes) {
    note(wallet, { dir: 'in', kind: KINDS[pocket as keyof typeof KINDS] ?? 'received', state: 'final', v: amountText(v), fee: '', ...(memo && { memo }) })
  }
}

/** After each look at the logs: what became of what had left, and what others paid. True where something is new. */
export async function follow(wallet: Wallet): Promise<boolean> {
  const { account, point, kept, house } = wallet
  if (!account || !point) return false
  const before = kept.x
  for (const line of before) {
    if (!line.s) continue
    const end = await endOf(line.s, house.logs)
    const isOnItsWay = wallet.again.has(line.s.nf1) || account.stateOf(line.s.nf1) === 'sent'
    const state = end === 'included' ? 'final' : end || (!isOnItsWay && point.slot - line.at > DEAD_S) ? 'lost' : 'flight'
    if (!end && state === line.state) continue
    const { s, ...rest } = line
    // One that was sent again may still come.
    wallet.kept.x = wallet.kept.x.map((one) => (one.id === line.id ? { ...rest, state, ...(!end && { s }) } : one))
  }
  const income = account.income(kept.h)
  noteIncome(wallet, income)
  // The first relay that is asked after a start may lag behind: nothing is told of twice.
  wallet.kept.h = Math.max(kept.h, point.notesSize)
  return wallet.kept.x !== before || income.length > 0
}
