/** How things stand with names. Every screen reads it; only the names' room, which comes late, changes it. */
import { signal } from '../base/signal.ts'
import type { NamesState } from './types.ts'

export const namesMoved = signal()

let now: NamesState = { names: [], network: 'none' }
export const namesState = (): NamesState => now

export function tellNames(next: NamesState): void {
  now = next
  namesMoved.emit()
}
