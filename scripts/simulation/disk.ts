/**
 * What one device keeps, as a browser does. The key-value store answers from memory and reaches the disk late. The indexed store says
 * when a write has landed; a strict one is on the disk itself then, any other may still go with the power, the last ones first.
 */
import { IDBKeyRange } from 'fake-indexeddb'
import type { TextStore } from '../../src/base/device.ts'
import type { Chance, Clock, Life } from './clock.ts'

// What is asked for by range is asked in the browser's own words.
Object.assign(globalThis, { IDBKeyRange })

/** So long an operating system may keep what it was given to write. */
const WRITE_BACK_MS = 30_000

const refusal = (name: string): Error => Object.assign(new Error(name), { name })

/** Whoever stores something goes on with their own copy. The engine's own way copies long texts, too. */
function copyOf(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || value instanceof Blob) return value
  if (Array.isArray(value)) return value.map(copyOf)
  if (Object.getPrototypeOf(value) !== Object.prototype) return structuredClone(value)
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, copyOf(part)]))
}

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length
  if (value instanceof Blob) return value.size
  if (ArrayBuffer.isView(value)) return value.byteLength
  if (typeof value !== 'object' || value === null) return 8
  return Object.values(value).reduce<number>((sum, part) => sum + sizeOf(part), 16)
}

/** One object store. Its names are sorted when somebody asks for them. */
class Table {
  readonly rows: Map<string, unknown>
  #names: string[] | undefined
  constructor(rows: Iterable<readonly [string, unknown]> = []) {
    this.rows = new Map(rows)
  }
  write(key: string, value: unknown): void {
    if (value === undefined ? this.rows.delete(key) : !this.rows.has(key)) this.#names = undefined
    if (value !== undefined) this.rows.set(key, value)
  }
  within(range: IDBKeyRange | null | undefined): string[] {
    const names = (this.#names ??= [...this.rows.keys()].sort())
    if (!range) return names.slice()
    const from = range.lower === undefined ? 0 : placeOf(names, range.lower as string, range.lowerOpen)
    return names.slice(from, range.upper === undefined ? names.length : placeOf(names, range.upper as string, !range.upperOpen))
  }
}

/** How many names come before this one; `after`: it counts, too. */
function placeOf(names: readonly string[], name: string, after: boolean): number {
  let [low, high] = [0, names.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (names[middle]! < name || (after && names[middle] === name)) low = middle + 1
    else high = middle
  }
  return low
}

interface Written {
  at: number
  table: Table
  before: [string, unknown][]
}

interface Turn {
  life: Life
  begin(): void
  /** Without a word to the program. */
  undo(): void
}

/** One database: its transactions go one after the other. */
class Database {
  readonly tables = new Map<string, Table>()
  readonly open = new Map<{ close(): void; onversionchange?: () => void }, Life>()
  /** Landed, and not surely on the disk yet. */
  late: Written[] = []
  /** The first one runs. */
  readonly turns: Turn[] = []

  wait(turn: Turn): void {
    if (this.turns.push(turn) === 1) turn.begin()
  }
  next(): void {
    this.turns.shift()
    this.turns[0]?.begin()
  }
  /** The program was killed: what it held and had not finished is as if it had never been. */
  letGo(life: Life): void {
    for (const [connection, of] of this.open) if (of === life) this.open.delete(connection)
    const [first, ...others] = this.turns
    if (!first) return
    this.turns.splice(1, Infinity, ...others.filter((turn) => turn.life !== life))
    if (first.life !== life) return
    first.undo()
    this.next()
  }
}

type Stored = Map<string, Map<string, [string, unknown][]>>
export interface Copy {
  texts: Map<string, string>
  databases: Stored
}

type Asked = Record<string, unknown>
const tell = (of: Asked, event: string, about?: object): void => (of[`on${event}`] as ((about?: object) => void) | undefined)?.(about)

export class Disk {
  #texts = new Map<string, string>()
  #flushed = new Map<string, string>()
  #databases = new Map<string, Database>()
  readonly #clock: Pick<Clock, 'now'>
  /** Others filled it: every write fails while set. */
  full = false
  /** So many bytes the browser gives to this page. */
  quota = Infinity
  /** So many of the next writes fail, for no reason that anybody learns. */
  refuses = 0
  /** Told of each strict write, right before the disk has it and right after: whoever is killed there has lost it, or has not heard of it. */
  watch: ((has: 'begun' | 'landed') => void) | undefined
  /** So long a write takes, in ms: whoever waits for it may have given up. */
  slowMs = 0

  constructor(clock: Pick<Clock, 'now'>) {
    this.#clock = clock
  }

  get used(): number {
    const rows = [...this.#databases.values()].flatMap(({ tables }) => [...tables.values()].flatMap((table) => [...table.rows.values()]))
    return [...rows, ...this.#texts.values()].reduce<number>((sum, value) => sum + sizeOf(value), 0)
  }

  /** `changed`: the other tabs are told. */
  store(life: Life, changed: (key: string, value: string | null) => void = () => {}): TextStore {
    const texts = (): Map<string, string> => this.#texts
    return {
      get length() {
        return texts().size
      },
      key: (at) => [...texts().keys()][at] ?? null,
      getItem: (key) => texts().get(key) ?? null,
      setItem: (key, value) => {
        if (!life.alive) return
        if (this.full) throw refusal('QuotaExceededError')
        const isNew = texts().get(key) !== value
        texts().set(key, value)
        if (isNew) changed(key, value)
      },
      removeItem: (key) => void (life.alive && texts().delete(key) && changed(key, null)),
    }
  }

  /** The browser writes its key-value store now and then. */
  flush(): void {
    this.#flushed = new Map(this.#texts)
  }

  /** Of each database the writes up to some moment are left, and all before the last strict one. */
  losePower(chance?: Chance): void {
    this.#texts = new Map(this.#flushed)
    for (const database of this.#databases.values()) {
      const late = database.late.filter(({ at }) => this.#clock.now - at < WRITE_BACK_MS)
      for (const { table, before } of late.slice(chance ? chance.whole(late.length + 1) : 0).reverse()) for (const row of before) table.write(...row)
      database.late = []
    }
  }

  /** What lies there under names that begin so, for whoever only looks. */
  readonly peek = (database: string, store: string, prefix: string): [name: string, value: unknown][] => {
    const table = this.#databases.get(database)?.tables.get(store)
    return table?.within(IDBKeyRange.bound(prefix, `${prefix}\uffff`)).map((name) => [name, table.rows.get(name)]) ?? []
  }

  copy(): Copy {
    return {
      texts: new Map(this.#texts),
      databases: new Map([...this.#databases].map(([name, { tables }]) => [name, new Map([...tables].map(([store, { rows }]) => [store, [...rows]]))])),
    }
  }

  /** An old copy is put back: of everything, or without the indexed store, which a careless backup misses. */
  putBack(copy: Copy, indexedToo: boolean): void {
    this.#texts = new Map(copy.texts)
    this.flush()
    if (!indexedToo) return
    this.#databases.clear()
    for (const [name, tables] of copy.databases) {
      const database = new Database()
      for (const [store, rows] of tables) database.tables.set(store, new Table(rows))
      this.#databases.set(name, database)
    }
  }

  /** As much of the indexed store as the client uses. */
  indexedDB(life: Life, chance: Chance): IDBFactory {
    const later = (run: () => void, ms = chance.between(0.2, 5)): void => void life.later(ms, run)
    const open = (name: string): Asked => {
      const request: Asked = {}
      later(() => {
        if (this.full && !this.#databases.has(name)) return fail(request, 'QuotaExceededError')
        const isNew = !this.#databases.has(name)
        const database = this.#databases.get(name) ?? new Database()
        this.#databases.set(name, database)
        const connection = {
          close: () => void database.open.delete(connection),
          createObjectStore: (store: string) => void database.tables.set(store, new Table()),
          transaction: (store: string, mode = 'readonly', { durability = 'relaxed' } = {}) => {
            const table = database.tables.get(store)
            if (!table) throw refusal('NotFoundError')
            return this.#transaction(database, table, { mayWrite: mode === 'readwrite', isStrict: durability === 'strict' }, life, later)
          },
        }
        database.open.set(connection, life)
        request['result'] = connection
        if (isNew) tell(request, 'upgradeneeded')
        tell(request, 'success')
      })
      return request
    }
    /** Whoever holds it open is told, and keeps it until they let go. */
    const deleteDatabase = (name: string): Asked => {
      const request: Asked = {}
      const database = this.#databases.get(name)
      const tryIt = (): void => {
        if (database?.open.size) return later(tryIt, 50)
        if (this.#databases.get(name) === database) this.#databases.delete(name)
        tell(request, 'success')
      }
      later(() => {
        for (const connection of database?.open.keys() ?? []) connection.onversionchange?.()
        tryIt()
      })
      return request
    }
    return { open, deleteDatabase } as unknown as IDBFactory
  }

  /** A killed program lets go of what it held. */
  letGo(life: Life): void {
    for (const database of this.#databases.values()) database.letGo(life)
  }

  /** Requests run one after the other; what they wrote is there for others, and after a crash, once all are done. */
  #transaction(database: Database, table: Table, { mayWrite, isStrict }: { mayWrite: boolean; isStrict: boolean }, life: Life, later: (run: () => void, ms?: number) => void): Asked {
    const transaction: Asked = { error: null }
    const before = new Map<string, unknown>()
    let queue: (() => void)[] = []
    let isOver = false

    const undo = (): void => {
      isOver = true
      for (const row of before) table.write(...row)
    }
    const end = (error?: string): void => {
      if (error) undo()
      else if (isStrict) database.late = []
      else if (before.size) {
        const { now } = this.#clock
        while (database.late[0] && now - database.late[0].at >= WRITE_BACK_MS) database.late.shift()
        database.late.push({ at: now, table, before: [...before] })
      }
      isOver = true
      database.next()
      if (isStrict && !error && before.size) this.watch?.('landed')
      if (error) transaction['error'] = refusal(error)
      // It landed before anybody hears of it.
      later(() => (error ? tell(transaction, 'abort', { target: null }) : tell(transaction, 'complete')), 0)
    }
    const commit = (): void => {
      if (!before.size) return end()
      if (isStrict) this.watch?.('begun')
      if (isOver) return
      if (this.full) return end('QuotaExceededError')
      if (this.refuses && this.refuses--) return end('UnknownError')
      const grows = [...before].some(([key, old]) => sizeOf(table.rows.get(key) ?? 0) > sizeOf(old ?? 0))
      end(grows && this.quota < Infinity && this.used > this.quota ? 'QuotaExceededError' : undefined)
    }
    /** What a callback asks for belongs to the transaction; it ends once nothing more was asked. */
    const step = (): void => {
      if (isOver) return
      if (!queue.length) return this.slowMs && before.size ? later(commit, this.slowMs) : commit()
      const asked = queue
      queue = []
      for (const one of asked) if (!isOver) one()
      later(step, 0)
    }
    const ask = (work: () => unknown): Asked => {
      if (isOver) throw refusal('TransactionInactiveError')
      const request: Asked = {}
      queue.push(() => {
        request['result'] = work()
        tell(request, 'success', { target: request })
      })
      return request
    }
    const write = (key: string, value: unknown): void => {
      if (!before.has(key)) before.set(key, table.rows.get(key))
      table.write(key, value)
    }
    const writing = (work: () => unknown): Asked => {
      if (!mayWrite) throw refusal('ReadOnlyError')
      return ask(work)
    }
    const namesOf = (key: string | IDBKeyRange | null | undefined): string[] =>
      (typeof key === 'string' ? (table.rows.has(key) ? [key] : []) : table.within(key))
    const read = (name: string | undefined): unknown => (name === undefined ? undefined : copyOf(table.rows.get(name)))
    const cursor = (range: IDBKeyRange | null | undefined, direction: string, withValue: boolean): Asked => {
      const request: Asked = {}
      let at: string | undefined
      const next = (): void => void queue.push(() => {
        // Looked up anew: it may have been written to meanwhile.
        const names = namesOf(range)
        const place = at === undefined ? undefined : placeOf(names, at, direction === 'next')
        at = direction === 'next' ? names[place ?? 0] : names[(place ?? names.length) - 1]
        const key = at
        request['result'] = key === undefined ? null : {
          key, primaryKey: key, continue: next, ...(withValue && { value: read(key) }),
          update: (value: unknown) => store.put(value, key), delete: () => store.delete(key),
        }
        tell(request, 'success', { target: request })
      })
      next()
      return request
    }
    const store = {
      transaction,
      get: (key: string | IDBKeyRange) => ask(() => read(namesOf(key)[0])),
      getKey: (key: string | IDBKeyRange) => ask(() => namesOf(key)[0]),
      count: (key?: string | IDBKeyRange | null) => ask(() => namesOf(key).length),
      getAll: (range?: IDBKeyRange | null, most?: number) => ask(() => namesOf(range).slice(0, most || undefined).map(read)),
      getAllKeys: (range?: IDBKeyRange | null, most?: number) => ask(() => namesOf(range).slice(0, most || undefined)),
      openCursor: (range?: IDBKeyRange | null, direction = 'next') => cursor(range, direction, true),
      openKeyCursor: (range?: IDBKeyRange | null, direction = 'next') => cursor(range, direction, false),
      put(value: unknown, key: string) {
        const copy = copyOf(value)
        return writing(() => (write(key, copy), key))
      },
      delete: (key: string | IDBKeyRange) => writing(() => namesOf(key).forEach((name) => write(name, undefined))),
      clear: () => writing(() => namesOf(null).forEach((name) => write(name, undefined))),
    }
    transaction['objectStore'] = () => store
    database.wait({ life, begin: () => later(step), undo })
    return transaction
  }
}

function fail(request: Asked, name: string): void {
  request['error'] = refusal(name)
  tell(request, 'error', { target: request })
}
