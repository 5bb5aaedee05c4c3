/**
 * The queue before the durable copy. Every write has a ticket; an acknowledged ticket proves that its record is on the
 * disk. One write is under way and at most one waits, always the newest: a burst of saves costs two writes.
 */
import { messageOf } from '../../base/errors.ts'
import { run } from '../../state/run.ts'
import { indexedFile, type FileAnswer, type RecordData, type StoredCopy, type VaultFile } from './file.ts'

/** A write under way for longer has hung: nothing may rely on it until it answers. It is not issued again. */
const VAULT_WD_MS = 10_000

/** What follows once a record has landed. It is never lost: after a failure it follows the next record that lands. */
export type Landing = () => void

/** A large record is sealed only when its turn comes: in a burst most are overtaken before. */
export type DueRecord = RecordData | (() => Promise<RecordData>)
export interface DueCopy extends StoredCopy<DueRecord> {
  /** Names the key that seals it. */
  key?: string
}

/** One save, from the moment when its record is due until the file has answered. */
interface Save {
  copy: DueCopy
  ticket: number
  land: Landing[]
  tags: string[]
  /** Nothing of it was handed to the file before "writing". */
  state: 'waiting' | 'sealing' | 'writing'
  /** Sealed by another thread, without which the file may not get it: both end with the page. */
  threaded: boolean
  issuedAt: number
}

export interface QueueWatch {
  /** The newest record on the disk; `clean` when nothing newer has failed. */
  landed(copy: StoredCopy<RecordData>, tags: string[], clean: boolean): void
  refused(code: string, tags: string[]): void
  hung(): void
}

const unwatched: QueueWatch = { landed() {}, refused() {}, hung() {} }

export class WriteQueue {
  issued = 0
  acked = 0
  /** Every ticket up to here that is not acknowledged failed, and one that lands late proves nothing. */
  voided = 0
  /** Why the last record was not taken; undefined once one was. */
  refusal: string | undefined
  watch = unwatched
  #busy: Save | 'clear' | undefined
  #waiting: Save | undefined
  #clear: { done: Promise<boolean>; resolve: (cleared: boolean) => void } | undefined
  #carried: Landing[] = []
  #tail: Promise<void> = Promise.resolve()

  constructor(public file: VaultFile = indexedFile, private readonly clock: () => number = Date.now) {}

  get inFlight(): boolean {
    return !!this.#busy || !!this.#waiting
  }

  /** What is on its way comes to nothing when the page goes. */
  get needsPage(): boolean {
    return [this.#busy, this.#waiting].some((save) => typeof save === 'object' && this.#endsWithPage(save))
  }

  /**
   * A shell gets text, and has it once it was asked to write. Nothing may go to its file meanwhile: of two that expect the same
   * version the newer one would be refused, as if another window had written.
   */
  #endsWithPage(save: Save): boolean {
    return save.threaded && !(this.file.alone && save.state === 'writing')
  }

  /** A save failed before it had a record: those issued before it know less than memory. */
  fail(): void {
    this.voided = this.issued
  }

  write(copy: DueCopy, land: Landing[], tags: string[]): void {
    const threaded = typeof copy.data === 'function'
    const save: Save = { copy, ticket: ++this.issued, land, tags, state: 'waiting', threaded, issuedAt: 0 }
    if (this.#clear) {
      // Nothing of the wiped account may land; a new one's first record is tried again.
      this.voided = save.ticket
      this.#carried.push(...land)
      this.refusal = 'io'
      this.watch.refused('io', tags)
      return
    }
    // A newer whole record takes the place of the one that waits, and what should follow it. One that is there also takes the
    // place of one that needs another thread: the page may be about to go, and that thread with it.
    for (const older of [this.#waiting, threaded ? undefined : this.#giveUp((save) => this.#endsWithPage(save))]) {
      save.land.unshift(...older?.land ?? [])
      save.tags.unshift(...older?.tags ?? [])
    }
    this.#waiting = undefined
    if (this.#busy) this.#waiting = save
    else this.#issue(save)
  }

  /** Deletes the copy behind the write under way; what waited is dropped. */
  clear(): Promise<boolean> {
    if (this.#clear) return this.#clear.done
    this.#carried = []
    this.#waiting = undefined
    this.voided = this.issued
    let resolve!: (cleared: boolean) => void
    const done = new Promise<boolean>((settle) => (resolve = settle))
    this.#clear = { done, resolve }
    this.#giveUp(({ state }) => state === 'sealing')
    if (!this.#busy) this.#tail = this.#runClear()
    return done
  }

  /** Memory was read again from what is stored: nothing issued before matters any more. */
  forgive(): void {
    this.acked = this.issued
  }

  /** True once the write with this ticket, by default the newest, is on the disk and no save failed since. */
  async durable(ticket = this.issued): Promise<boolean> {
    for (;;) {
      if (this.acked >= ticket) return !run.saveWedged
      if (this.voided >= ticket || !this.#busy) return false
      const left = this.#busy === 'clear' ? VAULT_WD_MS : this.#busy.issuedAt + VAULT_WD_MS - this.clock()
      if (left <= 0) return false
      await this.#tailFor(left)
    }
  }

  /** True when nothing is under way any more within the time. */
  async settle(ms = VAULT_WD_MS): Promise<boolean> {
    const until = this.clock() + ms
    while (this.inFlight) {
      const left = until - this.clock()
      if (left <= 0) return false
      await this.#tailFor(left)
    }
    return true
  }

  #tailFor(ms: number): Promise<void> {
    let timer: ReturnType<typeof setTimeout>
    const late = new Promise<void>((resolve) => (timer = setTimeout(resolve, ms)))
    return Promise.race([this.#tail, late]).finally(() => clearTimeout(timer))
  }

  #giveUp(may: (save: Save) => boolean): Save | undefined {
    const save = this.#busy
    if (!save || save === 'clear' || !may(save)) return undefined
    this.#busy = undefined
    return save
  }

  #issue(save: Save): void {
    save.land.unshift(...this.#carried)
    this.#carried = []
    save.issuedAt = this.clock()
    save.state = save.threaded ? 'sealing' : 'writing'
    this.#busy = save
    this.#tail = this.#run(save)
  }

  async #run(save: Save): Promise<void> {
    const watchdog = setTimeout(() => this.#busy === save && this.watch.hung(), VAULT_WD_MS)
    let copy: StoredCopy<RecordData> | undefined
    let answer: FileAnswer<number> = { ok: false, code: 'io' }
    try {
      const { data, key = '', ...rest } = save.copy
      // What is there is written in this very turn: the page may be about to go.
      copy = { ...rest, data: typeof data === 'function' ? await data() : data }
      save.state = 'writing'
      if (this.#busy === save) answer = await this.file.write(copy, key)
    } catch {
      // Not written.
    }
    clearTimeout(watchdog)
    if (this.#busy !== save) return
    this.#busy = undefined
    if (answer.ok) this.#landed({ ...copy!, ver: answer.r }, save)
    else this.#refused(answer, save)
    if (this.#clear) {
      await this.#runClear()
      return
    }
    // What followed the landing may have saved, and issued, something newer already.
    if (this.#waiting && !this.#busy) {
      const next = this.#waiting
      this.#waiting = undefined
      this.#issue(next)
    }
  }

  #landed(copy: StoredCopy<RecordData>, save: Save): void {
    this.refusal = undefined
    this.acked = Math.max(this.acked, save.ticket)
    this.watch.landed(copy, save.tags, save.ticket > this.voided)
    for (const follow of save.land) {
      try {
        follow()
      } catch (error) {
        console.error('Zelna: after a landed save:', messageOf(error))
      }
    }
  }

  #refused(answer: { code: string }, save: Save): void {
    this.refusal = answer.code
    const dropped = this.#waiting
    this.#waiting = undefined
    this.voided = Math.max(save.ticket, dropped?.ticket ?? 0, this.voided)
    this.#carried.push(...save.land, ...(dropped?.land ?? []))
    this.watch.refused(answer.code, [...save.tags, ...(dropped?.tags ?? [])])
  }

  async #runClear(): Promise<void> {
    const { resolve } = this.#clear!
    this.#busy = 'clear'
    const cleared = await this.file.clear().catch(() => false)
    this.#busy = undefined
    this.#clear = undefined
    resolve(cleared)
  }
}

export const tickets = new WriteQueue()

/** Before anything is read: in a shell the record lies in a file of the shell. */
export function plugVaultFile(real: VaultFile): void {
  tickets.file = real
}
