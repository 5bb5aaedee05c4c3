/** Typed news that others may follow. Never for steps whose order protects data: those are awaited calls. */
import { messageOf } from './errors.ts'

export interface Signal<T> {
  emit(value: T): void
  /** Returns the end of the subscription. */
  on(listen: (value: T) => void): () => void
}

export function signal<T = void>(): Signal<T> {
  const listeners = new Set<(value: T) => void>()
  return {
    emit(value) {
      for (const listen of [...listeners]) {
        try {
          listen(value)
        } catch (error) {
          // One broken follower must not keep the news from the others.
          console.error('Zelna: listener failed:', messageOf(error))
        }
      }
    },
    on(listen) {
      listeners.add(listen)
      return () => void listeners.delete(listen)
    },
  }
}
