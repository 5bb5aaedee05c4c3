/**
 * What a room has begun and has to end. Whatever starts a timer, a thread, a job or follows a signal gives the end here at once;
 * the room ends with one call, the last begun first.
 */
import { messageOf } from './errors.ts'

export class Ends {
  readonly #ends = new Set<() => void>()

  /** Ends with the room. */
  add(...ends: (() => void)[]): void {
    for (const end of ends) this.#ends.add(end)
  }

  /** The same for what can end itself. Gives it back. */
  own<T extends { end(): void }>(begun: T): T {
    this.add(() => begun.end())
    return begun
  }

  every(ms: number, task: () => unknown): void {
    const timer = setInterval(task, ms)
    this.add(() => clearInterval(timer))
  }

  after(ms: number, task: () => unknown): void {
    const end = (): void => clearTimeout(timer)
    const timer = setTimeout(() => {
      this.#ends.delete(end)
      task()
    }, ms)
    this.add(end)
  }

  /** One that fails keeps none of the others alive. */
  end(): void {
    const ends = [...this.#ends].reverse()
    this.#ends.clear()
    for (const end of ends) {
      try {
        end()
      } catch (error) {
        console.warn('Zelna: an end failed:', messageOf(error))
      }
    }
  }
}
