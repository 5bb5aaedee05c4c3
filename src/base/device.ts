/**
 * The small key-value store of this device, shared by all open tabs, and its sister that lives as long as one tab.
 * Every access may fail (blocked storage, a full disk): reading gives nothing, and only `put` raises, for the callers
 * that must know why. In Node both live in memory.
 */
export type TextStore = Pick<Storage, 'getItem' | 'setItem' | 'removeItem' | 'key' | 'length'>

export function memoryStore(): TextStore {
  const held = new Map<string, string>()
  return {
    get length() {
      return held.size
    },
    key: (at) => [...held.keys()][at] ?? null,
    getItem: (key) => held.get(key) ?? null,
    setItem: (key, value) => void held.set(key, value),
    removeItem: (key) => void held.delete(key),
  }
}

class GuardedStore {
  #store: TextStore | undefined
  #find: () => TextStore | undefined

  constructor(find: () => TextStore | undefined) {
    this.#find = find
  }

  /** Found at first use, not at import: a page may forbid even naming its storage. */
  get store(): TextStore {
    if (!this.#store) {
      try {
        this.#store = this.#find()
      } catch {
        // Blocked storage: the page runs on, and what it keeps is gone with it.
      }
      this.#store ??= memoryStore()
    }
    return this.#store
  }

  plug(store: TextStore): void {
    this.#store = store
  }

  get(key: string): string | null {
    try {
      return this.store.getItem(key)
    } catch {
      return null
    }
  }

  /** False when the value could not be stored. */
  set(key: string, value: string): boolean {
    try {
      this.store.setItem(key, value)
      return true
    } catch {
      return false
    }
  }

  /** Raises the store's own error. */
  put(key: string, value: string): void {
    this.store.setItem(key, value)
  }

  remove(key: string): void {
    try {
      this.store.removeItem(key)
    } catch {
      // What cannot be reached cannot be removed; the next start tries again.
    }
  }

  keys(): string[] {
    try {
      return Array.from({ length: this.store.length }, (_, at) => this.store.key(at)).filter((key) => key !== null)
    } catch {
      return []
    }
  }
}

export const device = new GuardedStore(() => globalThis.localStorage)
export const tabStore = new GuardedStore(() => globalThis.sessionStorage)
