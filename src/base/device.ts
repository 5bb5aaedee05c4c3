/**
 * The small key-value store of this device, shared by all open tabs, and its sister that lives as long as one tab.
 * Every access may fail (blocked storage, a full disk): reading gives nothing, and only `put` raises, for the callers
 * that must know why. In Node both live in memory.
 *
 * A browser answers for this store from memory and writes it down minutes later. So each change of a value also goes to an
 * indexed store, under a number that only rises: a start takes back what a killed browser has forgotten.
 */
import { idbRun } from './indexed.ts'
import { signal } from './signal.ts'
import { now } from './time.ts'
import { isApart, otherwise, valuesWith, type SwitchName, type ValueName } from './values.ts'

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

export class GuardedStore {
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

/** Where the values lie a second time. */
export const IDB_VALUES = 'zelna-values'
const STORE = 'values'
/** The highest number that the key-value store has seen. */
const NUMBER = 'zelna_n'
/** Whatever is older and not written down here was gone at that time. */
const BEGINNING = ''
/** The pages that disguise this client keep entries of their own in the same store. */
export const isOurs = (key: string): boolean => key === 'zelna' || key.startsWith('zelna_') || key === 'disp'
const isValue = (key: string): boolean => isOurs(key) && !isApart(key)

interface Written {
  n: number
  /** Null: removed. */
  value: string | null
}

/** Set or removed in this tab, by whatever screen. */
export const valueChanged = signal<ValueName>()

class DeviceStore extends GuardedStore {
  /** From the first `recall` on: threads and tests have a store in memory, of which nothing is written down. */
  #keeps = false
  /** Until a start has heard what is written down, the number stays: what the browser forgot is still news to the next start. */
  #isRecalled = false
  #last = 0
  #due = new Map<string, Written>()
  #writing: Promise<boolean> | undefined

  override get(key: ValueName): string | null {
    return super.get(key)
  }

  isOn(name: SwitchName): boolean {
    const held = this.get(name)
    return otherwise(name) ? held !== '0' : held === '1'
  }

  turn(name: SwitchName, on: boolean): boolean {
    return this.set(name, on ? '1' : '0')
  }

  /** In the store of a driven test, or of the pages beside the client's own, there may be others. */
  override keys(): ValueName[] {
    return super.keys() as ValueName[]
  }

  override set(key: ValueName, value: string): boolean {
    if (this.get(key) === value) return true
    const stored = super.set(key, value)
    if (stored) this.#changed(key, value)
    return stored
  }

  override put(key: ValueName, value: string): void {
    super.put(key, value)
    this.#changed(key, value)
  }

  override remove(key: ValueName): void {
    if (this.get(key) === null) return
    super.remove(key)
    this.#changed(key, null)
  }

  /** Another account takes the place of this one, or another key opens it. */
  forget(what: Parameters<typeof valuesWith>[0]): void {
    for (const name of valuesWith(what)) this.remove(name)
  }

  /** For a wipe, which deletes the second place as a whole. The number stays: what that place still holds is no news. */
  erase(key: string): void {
    this.#due.delete(key)
    if (key !== NUMBER) super.remove(key)
  }

  /** True once the disk has all that was set and removed before: whoever tells a person that it holds waits for this. */
  async kept(): Promise<boolean> {
    if (!this.#due.size) return true
    await this.#writing
    return !this.#due.size || this.#write()
  }

  /** At a start, before anything is read. True when the browser had forgotten something. */
  async recall(): Promise<boolean> {
    this.#keeps = true
    // An older tab, which knows of no second place, wiped this one, its number too: the end of the wipe begins it anew.
    if (super.get('zelna_wipe_sw') === '1' && super.get(NUMBER) === null) return false
    const found = await idbRun<Map<string, Written>>(IDB_VALUES, STORE, 'readonly', (records, give) => {
      const held = new Map<string, Written>()
      const request = records.openCursor()
      request.onsuccess = () => {
        const { result } = request
        if (!result) return give(held)
        held.set(String(result.key), result.value as Written)
        result.continue()
      }
    })
    if (!found.ok) return false
    this.#isRecalled = true
    const written = found.value!
    const known = this.#number()
    const begun = written.get(BEGINNING)?.n
    if (begun === undefined) {
      this.begin()
      return false
    }
    const missed = [...written].filter(([, { n }]) => n > Math.max(known, begun)).toSorted(([, a], [, b]) => a.n - b.n)
    if (known < begun) for (const key of this.keys()) if (isValue(key)) super.remove(key)
    for (const [key, { value }] of missed) {
      if (value === null) super.remove(key)
      else super.set(key, value)
    }
    super.set(NUMBER, String(missed.at(-1)?.[1].n ?? Math.max(known, begun)))
    return known < begun || missed.length > 0
  }

  /** Writes down all that there is: at the first start, and at the first after a wipe, whose values must not come back. */
  begin(): void {
    this.#isRecalled = true
    this.#note(BEGINNING, null)
    for (const key of this.keys()) if (isValue(key)) this.#note(key, this.get(key))
  }

  #changed(key: ValueName, value: string | null): void {
    this.#note(key, value)
    valueChanged.emit(key)
  }

  #number(): number {
    return Number(super.get(NUMBER)) || 0
  }

  #note(key: string, value: string | null): void {
    if (!this.#keeps || !(isValue(key) || key === BEGINNING)) return
    // Read anew: all tabs count in it.
    const n = this.#last = Math.max(this.#number() + 1, this.#last + 1, now())
    if (this.#isRecalled) super.set(NUMBER, String(n))
    this.#due.set(key, { n, value })
    void this.#write()
  }

  #write(): Promise<boolean> {
    return (this.#writing ??= this.#writeAll().finally(() => (this.#writing = undefined)))
  }

  /** What the disk refuses goes along with the next change, or with the next one who asks. */
  async #writeAll(): Promise<boolean> {
    while (this.#due.size) {
      let batch: [string, Written][] = []
      const written = await idbRun(IDB_VALUES, STORE, 'readwrite', (records) => {
        batch = [...this.#due]
        for (const [key, next] of batch) {
          const held = records.get(key) as IDBRequest<Written | undefined>
          // Another tab may have written a later value meanwhile.
          held.onsuccess = () => void ((held.result?.n ?? 0) <= next.n && records.put(next, key))
        }
      }, { strict: true })
      if (!written.ok) return false
      for (const [key, done] of batch) if (this.#due.get(key) === done) this.#due.delete(key)
    }
    return true
  }
}

export const device = new DeviceStore(() => globalThis.localStorage)
export const tabStore = new GuardedStore(() => globalThis.sessionStorage)
