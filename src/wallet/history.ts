/** What happened to this account's money. It lies in the sealed record alone, and not at all where somebody turned it off. */
import { namesRecord } from '../names/index.ts'
import type { HistoryLine } from './record.ts'
import { seconds, type Wallet } from './wallet.ts'

const MOST = 500

export const isHistoryOn = (): boolean => namesRecord().nsW2Hist !== false

export function note(wallet: Wallet, line: Omit<HistoryLine, 'id' | 'at'>): number {
  if (!isHistoryOn()) return 0
  const id = (wallet.kept.x.at(-1)?.id ?? 0) + 1
  wallet.kept.x = [...wallet.kept.x, { id, at: seconds(), ...line }].slice(-MOST)
  return id
}

export function settle(wallet: Wallet, id: number, state: HistoryLine['state']): void {
  wallet.kept.x = wallet.kept.x.map((line) => (line.id === id ? { ...line, state } : line))
}
