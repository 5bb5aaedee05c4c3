/**
 * Several open tabs of one browser in one test: each evaluates the client's modules anew, all share the stores, the locks
 * and the channel. Killing a tab drops its memory and its lock; killing the browser also takes the key-value store back to
 * what had reached the disk.
 */
import { IDBFactory } from 'fake-indexeddb'
import { vi } from 'vitest'
import type { TextStore } from '../../src/base/device.ts'
import type { Surroundings } from '../../src/vault/surroundings.ts'

/**
 * Kept outside the module registry that open() resets, so that later tabs get the same core
 * instead of loading another.
 */
let shared: typeof import('../../src/core/index.ts') | undefined

/**
 * One request for a lock. `grant` is the caller's callback, whose promise lasts as long as the
 * lock is held; `resolve` settles the request itself; `tab` lets drop() find what a closed tab
 * leaves behind.
 */
interface Waiting {
  grant(lock: object | null): Promise<unknown>
  resolve(value: unknown): void
  tab: object
}

/**
 * Holds what the tabs have in common. `held` is the key-value store as the tabs see it and
 * `flushed` is its state on disk; the two part with every write until flush() is called. The
 * indexed stores have no such second copy, so a kill leaves them as they are.
 */
export class Browser {
  indexed = new IDBFactory()
  held = new Map<string, string>()
  /** What a kill brings back; the test decides when the key-value store reaches the disk. */
  flushed = new Map<string, string>()
  tabs = new Set<Tab>()
  /** Holds back every answer about the lock, as a browser under load does. */
  locksAnswer: Promise<void> = Promise.resolve()
  /**
   * By lock name. A holder has already left the queue, so the queue counts those still waiting.
   */
  #locks = new Map<string, { holder?: Waiting; queue: Waiting[] }>()

  flush(): void {
    this.flushed = new Map(this.held)
  }

  /**
   * The tabs are closed first, so that their last steps still meet the old store. The flushed
   * state is copied, not handed over, or writes after the kill would change what the next kill
   * brings back.
   */
  async kill(): Promise<void> {
    for (const tab of [...this.tabs]) await tab.close()
    this.held = new Map(this.flushed)
  }

  #lock(name: string): { holder?: Waiting; queue: Waiting[] } {
    const lock = this.#locks.get(name) ?? { queue: [] }
    this.#locks.set(name, lock)
    return lock
  }

  /**
   * Follows the Web Locks rules that the client relies on: with ifAvailable a taken or awaited
   * lock is answered at once with null, and otherwise the request queues and its promise settles
   * after the callback's does.
   */
  async request(tab: object, name: string, options: LockOptions, grant: (lock: object | null) => Promise<unknown>): Promise<unknown> {
    await this.locksAnswer
    const lock = this.#lock(name)
    if (options.ifAvailable && (lock.holder || lock.queue.length)) return grant(null)
    return new Promise((resolve) => {
      lock.queue.push({ grant, resolve, tab })
      this.#next(name)
    })
  }

  get waiting(): number {
    return this.#lock('zelna-writer').queue.length
  }

  /**
   * Hands a free lock to the first in the queue and does nothing while somebody holds it, so it
   * may be called after any change.
   */
  #next(name: string): void {
    const lock = this.#lock(name)
    if (lock.holder) return
    const next = lock.queue.shift()
    if (!next) return
    lock.holder = next
    void next.grant({}).then((value) => {
      // drop() may have taken the lock from this holder and given it on. Its callback settling
      // late must not free the lock of the one who has it now.
      if (lock.holder !== next) return
      delete lock.holder
      next.resolve(value)
      this.#next(name)
    })
  }

  drop(tab: object): void {
    for (const [name, lock] of this.#locks) {
      // The tab's own requests go first; otherwise freeing its lock could grant it to the same
      // closed tab again.
      lock.queue = lock.queue.filter((waiting) => waiting.tab !== tab)
      if (lock.holder?.tab === tab) delete lock.holder
      this.#next(name)
    }
  }

  async open(): Promise<Tab> {
    // The core holds nothing between calls: one serves all tabs.
    const core = (shared ??= await import('../../src/core/index.ts'))
    await core.coreInit()
    // With the registry emptied, the imports below evaluate anew and the tab gets its own state.
    // doMock is not hoisted, so it acts on just these imports and puts the shared core in place.
    vi.resetModules()
    vi.doMock('../../src/core/index.ts', () => core)
    const [vault, { state }, { run }, { device }, { plugIndexedDB }, { tickets }] = await Promise.all([
      import('../../src/vault/index.ts'), import('../../src/state/state.ts'), import('../../src/state/run.ts'), import('../../src/base/device.ts'),
      import('../../src/base/indexed.ts'), import('../../src/vault/saving/tickets.ts'),
    ])
    const tab = new Tab(this, vault, state, run, core, tickets)
    // The store, the indexed database and the page are plugged in before startVault(), so the
    // vault starts on this tab's surroundings.
    device.plug(tab.store)
    plugIndexedDB(this.indexed)
    vault.plugPage(tab.page)
    tab.end = vault.startVault()
    this.tabs.add(tab)
    return tab
  }
}

type Listener = () => void

/**
 * One tab: its own copies of the client's modules, and the surroundings they see. The test sets
 * `hidden` and `full` and reads `reloads`; `end` is replaced by what startVault() returns.
 */
export class Tab {
  hidden = false
  reloads = 0
  full = false
  end = (): void => {}
  #events = new Map<string, Set<Listener>>()
  #storage = new Set<(key: string | null, value: string | null) => void>()
  #heard = new Set<(event: { data: unknown }) => void>()

  constructor(
    readonly browser: Browser,
    readonly vault: typeof import('../../src/vault/index.ts'),
    readonly state: typeof import('../../src/state/state.ts').state,
    readonly run: typeof import('../../src/state/run.ts').run,
    readonly core: typeof import('../../src/core/index.ts'),
    readonly tickets: typeof import('../../src/vault/saving/tickets.ts').tickets,
  ) {}

  /**
   * The tab is passed in by name because the `length` getter has a `this` of its own, which is the
   * store.
   */
  readonly store: TextStore = ((tab: Tab) => ({
    getItem: (key) => tab.browser.held.get(key) ?? null,
    setItem: (key, value) => {
      // A full store still takes short values: 100 characters go in, 101 throw.
      if (tab.full && value.length > 100) throw Object.assign(new Error('full'), { name: 'QuotaExceededError' })
      tab.browser.held.set(key, value)
      tab.#tell(key, value)
    },
    removeItem: (key) => {
      // Removing a key that is not there tells nobody, as no value has changed.
      if (tab.browser.held.delete(key)) tab.#tell(key, null)
    },
    key: (at) => [...tab.browser.held.keys()][at] ?? null,
    get length() {
      return tab.browser.held.size
    },
  }))(this)

  #tell(key: string, value: string | null): void {
    this.#others((tab) => tab.#storage.forEach((hear) => hear(key, value)))
  }

  /**
   * The telling tab does not hear itself, as with storage events and broadcast channels. The
   * timeout lets the running code finish before the others react.
   */
  #others(tell: (tab: Tab) => void): void {
    for (const tab of this.browser.tabs) if (tab !== this) setTimeout(() => tell(tab), 0)
  }

  readonly page: Surroundings = {
    hidden: () => this.hidden,
    // Reloads are counted and nothing is restarted; a test that wants a fresh start has to open a
    // tab.
    reload: () => void this.reloads++,
    killedWhenHidden: false,
    locks: {
      // The options may be left out, as in the browser's own call, and then the second argument is
      // the callback.
      request: (name: string, options: LockOptions | (() => Promise<unknown>), grant?: (lock: object | null) => Promise<unknown>) =>
        typeof options === 'function' ? this.browser.request(this, name, {}, options) : this.browser.request(this, name, options, grant!),
      query: async () => ({ held: [], pending: Array.from({ length: this.browser.waiting }, () => ({ name: 'zelna-writer' })) }),
    } as unknown as LockManager,
    onPage: (event, listener) => {
      const listeners = this.#events.get(event) ?? new Set()
      this.#events.set(event, listeners.add(listener))
      return () => void listeners.delete(listener)
    },
    onStorage: (listener) => {
      this.#storage.add(listener)
      return () => void this.#storage.delete(listener)
    },
    // The name of the channel is not looked at: all channels of a tab share one set of listeners,
    // and closing one clears them all.
    openChannel: () => ({
      postMessage: (data: unknown) => this.#others((tab) => tab.#heard.forEach((hear) => hear({ data }))),
      addEventListener: (_type: string, hear: (event: { data: unknown }) => void) => this.#heard.add(hear),
      close: () => this.#heard.clear(),
    }) as unknown as BroadcastChannel,
  }

  fire(event: string): void {
    for (const listener of this.#events.get(event) ?? []) listener()
  }

  show(visible: boolean): void {
    this.hidden = !visible
    this.fire('visibilitychange')
  }

  /** As a start does: the device secret, the stored record or a new account, the role, the first save. */
  async start(): Promise<'new' | 'loaded'> {
    const { vault, state, run, core } = this
    let pick = await vault.vaultBootPick()
    if (!pick.err && pick.wiped) {
      await vault.finishWipe()
      pick = await vault.vaultBootPick()
    }
    // The secret serves as the vault key too, so openRecord() below can open a stored record
    // without asking for a password.
    vault.keys.vaultKey = vault.keys.deviceSecret = await vault.idbDeviceSecret()
    if (pick.err) throw new Error('pick: ' + pick.err)
    vault.adoptPick(pick)
    const record = vault.parseRecord(pick.raw)
    if (record) vault.loadInner(vault.openRecord(record, vault.keys.vaultKey!))
    else state.account = core.account_new()
    const made = state.account
    vault.syncIdentity()
    run._stateLoaded = true
    await vault.awaitWriterRole()
    if (vault.amSecondary() && vault.vaultMoved()) await vault.rehydrateFromVault()
    if (!vault.amSecondary()) vault.saveNow('boot')
    // A tab that found no record may still get an account from rehydrateFromVault(); the account
    // then differs from the one made above and the start counts as loaded.
    return record || state.account !== made ? 'loaded' : 'new'
  }

  /** The tab is gone: nothing more of it runs, and its lock is free. */
  async close(): Promise<void> {
    // The lock is dropped last. Were it freed before the vault had settled, another tab could
    // become the writer while this one still had a save under way.
    this.end()
    this.run.locking = this.run._wiped = true
    this.vault.saveDrop()
    await this.vault.vaultSettle(1000)
    this.browser.tabs.delete(this)
    this.browser.drop(this)
  }
}
