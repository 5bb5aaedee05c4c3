/**
 * What the core hands out as objects. A result holds its own bytes and gives a fresh copy at every read; `free` wipes
 * them, so secrets live as long as their reader needs and no longer. Live objects are counted by kind: a leak shows
 * in the diagnostics.
 */

const live = new Map<string, number>()

/** Objects made and not yet freed, by kind; kinds without any are absent. */
export function liveObjects(): Record<string, number> {
  return Object.fromEntries(live)
}

function count(kind: string, change: 1 | -1): void {
  const now = (live.get(kind) ?? 0) + change
  if (now > 0) live.set(kind, now)
  else live.delete(kind)
}

/** The base of the objects that the client keeps for a while and that change with their methods. */
export abstract class CoreObject {
  readonly #kind: string
  #freed = false

  /** `kind` is spelled out: class names do not survive a build. */
  protected constructor(kind: string) {
    this.#kind = kind
    count(kind, 1)
  }

  /** Every method begins with this: a freed object fails instead of working on what is gone. */
  protected alive(): void {
    if (this.#freed) throw new Error(`${this.#kind}: used after free`)
  }

  /** Lets go of everything held and wipes what is secret. Called once. */
  protected abstract release(): void

  free(): void {
    if (this.#freed) return
    this.#freed = true
    count(this.#kind, -1)
    this.release()
  }

  [Symbol.dispose](): void {
    this.free()
  }
}

export interface CoreResult {
  free(): void
}

type Fields<R extends CoreResult> = Omit<R, 'free'>

const held = Symbol('fields')
interface Holder {
  [held]: Record<string, unknown> | undefined
}

/** One prototype a kind, so that a result costs no more than its fields. */
const prototypes = new Map<string, object>()

function prototypeOf(kind: string, names: readonly string[]): object {
  let prototype = prototypes.get(kind)
  if (prototype) return prototype
  prototype = {
    free(this: Holder) {
      const fields = this[held]
      if (!fields) return
      this[held] = undefined
      count(kind, -1)
      for (const value of Object.values(fields)) if (value instanceof Uint8Array) value.fill(0)
    },
    [Symbol.dispose](this: CoreResult) {
      this.free()
    },
  }
  for (const name of names) {
    Object.defineProperty(prototype, name, {
      enumerable: true,
      get(this: Holder) {
        const fields = this[held]
        if (!fields) throw new Error(`${kind}: read after free`)
        const value = fields[name]
        return value instanceof Uint8Array ? value.slice() : value
      },
    })
  }
  prototypes.set(kind, prototype)
  return prototype
}

/**
 * Makes a result. It takes the byte arrays over and wipes them when it is freed: hand in arrays that nobody else holds,
 * never an argument of the caller. Name every field, also the absent ones. Indexed reads are fields that hold a function.
 */
export function result<R extends CoreResult>(kind: string, fields: Fields<R>): R {
  const made = Object.create(prototypeOf(kind, Object.keys(fields))) as R & Holder
  Object.defineProperty(made, held, { value: fields, writable: true })
  count(kind, 1)
  return made
}
