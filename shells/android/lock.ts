/** When the phone locks the client: at once as its screen goes dark, and a while after somebody left the app. */
import type { Methods, Window } from '../bridge.ts'
import type { Chip } from './chip.ts'

/** A page that can't come to rest is reloaded without its consent. */
const CAP_MS = 15_000

export class LockPolicy {
  #armed = false
  #screenOnly = false
  #graceMs = 0
  #dark = false
  #left = false
  /** The document that asks now, and the one that is being locked. */
  #locking: string | undefined
  #doc = ''
  #holdUntil = 0
  #owed = false
  readonly #defers = new Set<string>()
  #grace: ReturnType<typeof setTimeout> | undefined
  #cap: ReturnType<typeof setTimeout> | undefined
  window: Window | undefined

  constructor(private readonly chip: Chip) {}

  /** Somebody has the app before their eyes. */
  get inFront(): boolean {
    return !this.#dark && !this.#left
  }

  readonly methods: Methods = {
    'ZelnaVault.lockState': ({ doc, armed, graceMs = 0, screen = false }: { doc: string; armed: boolean; graceMs?: number; screen?: boolean }) => {
      if (doc !== this.#doc) this.#forget()
      this.#doc = doc
      this.#armed = armed
      this.#graceMs = graceMs
      this.#screenOnly = screen
      return { lockNow: armed && (this.#dark || (this.#left && !screen)) }
    },
    'ZelnaVault.lockAck': () => {},
    'ZelnaVault.lockKeep': () => {
      this.#owed = true
      this.#endLock()
    },
    'ZelnaVault.lockDefer': ({ why, on }: { why: string; on: boolean }) => {
      if (on) this.#defers.add(why)
      else this.#defers.delete(why)
      if (this.#owed && this.#dark) this.#lock()
    },
    'ZelnaVault.lockHold': ({ ms }: { ms: number }) => void (this.#holdUntil = Date.now() + ms),
    'ZelnaVault.lockAway': () => ({ away: this.#dark || this.chip.locked }),
  }

  screenOff(): void {
    this.#dark = true
    this.chip.locked = this.chip.screenLock
    this.#lock()
  }

  /** Lit and unlocked. */
  async screenOn(): Promise<void> {
    this.#dark = this.chip.locked = this.#owed = false
    await this.window?.tell('zelnaback')
  }

  /** Another app comes in front. */
  leave(): void {
    this.#left = true
    if (!this.#screenOnly) this.#grace = setTimeout(() => Date.now() >= this.#holdUntil && this.#lock(), this.#graceMs)
  }

  comeBack(): void {
    this.#left = false
    clearTimeout(this.#grace)
  }

  #lock(): void {
    if (!this.#armed || this.#locking) return
    this.#owed = this.#defers.size > 0
    if (this.#owed) return
    this.#locking = this.#doc
    void this.window?.tell('zelnalock')
    this.#cap = setTimeout(() => void this.window?.reload(), CAP_MS)
  }

  #endLock(): void {
    this.#locking = undefined
    clearTimeout(this.#cap)
  }

  /** A new page holds no keys and defers nothing. */
  #forget(): void {
    this.#endLock()
    this.#defers.clear()
    this.#owed = false
  }
}
