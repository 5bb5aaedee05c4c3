/**
 * The queue before the durable copy. Every write has a ticket; an acknowledged ticket proves that its record is on the
 * disk. One write is under way and at most one waits, always the newest: a burst of saves costs two writes.
 */
import { messageOf } from '../../base/errors.ts'
import { run } from '../../state/run.ts'
import { indexedFile, type FileAnswer, type RecordData, type StoredCopy, type VaultFile } from './file.ts'

/** A write under way for longer has hung: nothing may rely on it until it answers. It is not issued again. */
export const VAULT_WD_MS = 10_000

/** What follows once a record has landed. It is never lost: after a failure it follows the next record that lands. */
export type Landing = () => void

/** A record may still be on its way from the thread that seals it. */
export type DueCopy = StoredCopy<RecordData | Promise<RecordData>>

interface Job {
  copy: DueCopy
  ticket: number
  land: Landing[]
  tags: string[]
  issuedAt: number
  /** Sealed by another thread, without which the file may not get it: both end with the page. */
  elsewhere: boolean
  /** Still with that thread: nothing of it was handed to the file. */
  unsealed: boolean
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
  /** Every ticket up to here that is not acknowledged failed. */
  voided = 0
  watch = unwatched
  #busy: Job | 'clear' | undefined
  #waiting: Job | undefined
  #clear: { done: Promise<boolean>; resolve: (cleared: boolean) => void } | undefined
  #carried: Landing[] = []
  #tail: Promise<void> = Promise.resolve()

  constructor(public file: VaultFile = indexedFile, private readonly clock: () => number = Date.now) {}

  get inFlight(): boolean {
    return !!this.#busy || !!this.#waiting
  }

  write(copy: DueCopy, land: Landing[], tags: string[]): void {
    const unsealed = copy.data instanceof Promise
    const job: Job = { copy, ticket: ++this.issued, land, tags, issuedAt: 0, elsewhere: unsealed, unsealed }
    // One that never gets its turn may fail unheard.
    if (copy.data instanceof Promise) copy.data.catch(() => {})
    if (this.#clear) {
      // Nothing of the wiped account may land; a new one's first record is tried again.
      this.voided = job.ticket
      this.#carried.push(...land)
      this.watch.refused('io', tags)
      return
    }
    // A newer whole record takes the place of the one that waits, and what should follow it. One that is there also takes the
    // place of one that needs another thread: the page may be about to go, and that thread with it.
    for (const older of [this.#waiting, unsealed ? undefined : this.#giveUp('elsewhere')]) {
      job.land.unshift(...older?.land ?? [])
      job.tags.unshift(...older?.tags ?? [])
    }
    this.#waiting = undefined
    if (this.#busy) this.#waiting = job
    else this.#issue(job)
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
    this.#giveUp('unsealed')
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

  #giveUp(which: 'elsewhere' | 'unsealed'): Job | undefined {
    const job = this.#busy
    if (!job || job === 'clear' || !job[which]) return undefined
    this.#busy = undefined
    return job
  }

  #issue(job: Job): void {
    job.land.unshift(...this.#carried)
    this.#carried = []
    job.issuedAt = this.clock()
    this.#busy = job
    this.#tail = this.#run(job)
  }

  async #run(job: Job): Promise<void> {
    const watchdog = setTimeout(() => this.#busy === job && this.watch.hung(), VAULT_WD_MS)
    let copy: StoredCopy<RecordData> | undefined
    let answer: FileAnswer<number> = { ok: false, code: 'io' }
    try {
      const { data } = job.copy
      // What is there is written in this very turn: the page may be about to go.
      copy = { ...job.copy, data: data instanceof Promise ? await data : data }
      job.unsealed = false
      if (this.#busy === job) answer = await this.file.write(copy)
    } catch {
      // Not written.
    }
    clearTimeout(watchdog)
    if (this.#busy !== job) return
    this.#busy = undefined
    if (answer.ok) this.#landed({ ...copy!, ver: answer.r }, job)
    else this.#refused(answer, job)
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

  #landed(copy: StoredCopy<RecordData>, job: Job): void {
    this.acked = Math.max(this.acked, job.ticket)
    this.watch.landed(copy, job.tags, job.ticket > this.voided)
    for (const follow of job.land) {
      try {
        follow()
      } catch (error) {
        console.error('Zelna: after a landed save:', messageOf(error))
      }
    }
  }

  #refused(answer: { code: string }, job: Job): void {
    const dropped = this.#waiting
    this.#waiting = undefined
    this.voided = Math.max(job.ticket, dropped?.ticket ?? 0, this.voided)
    this.#carried.push(...job.land, ...(dropped?.land ?? []))
    this.watch.refused(answer.code, [...job.tags, ...(dropped?.tags ?? [])])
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
