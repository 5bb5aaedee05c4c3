/** Marks that ask for a mailbox to be kept long. Each is paid for with work, and with more of it while they fill their room. */
import { HOUR_MS } from '../src/base/time.ts'
import { grindHolds } from '../src/core/index.ts'
import {
  dayOf, fileHoldBits, HOLD_SURGE_MAX, HOLD_WORK_BITS, holdWork, isFileMail, MAIL_REFUSAL, type HoldMark,
} from '../src/wire/index.ts'
import type { Payer } from './links/goods.ts'
import type { Setting } from './setting.ts'
import type { Shelf } from './shelf.ts'
import { recordKey } from './store.ts'

/** No envelope lives longer than this from its date, on any relay. */
const MAX_LIFE_DAYS = 97
const HOURS = 24
/** Of a mark on the disk, with what the store adds. */
const RECORD_BYTES = 64

/** The least that a mark costs on any relay. */
export const isWorkedFor = (mark: HoldMark): boolean => mark.version === 1 && grindHolds(holdWork(mark), HOLD_WORK_BITS, mark.work)

export class Holds {
  private count = 0

  private constructor(private readonly setting: Setting, private readonly shelfOf: (mailbox: Uint8Array) => Shelf) {}

  static async open(setting: Setting, shelfOf: (mailbox: Uint8Array) => Shelf): Promise<Holds> {
    const holds = new Holds(setting, shelfOf)
    for await (const some of setting.mail.entries(recordKey('h'))) {
      for (const [key, value] of some) holds.apply(key.slice(1), hourIn(value))
      holds.count += some.length
    }
    return holds
  }

  /** Bits of work that a mark costs on top now. */
  get surge(): number {
    return Math.min(HOLD_SURGE_MAX, Math.floor(((HOLD_SURGE_MAX + 1) * this.count) / this.setting.limits.holdMarks))
  }

  /** The first day on which an envelope of this date is no longer kept. */
  until(mailbox: Uint8Array, day: number): number {
    const held = this.hourOf(mailbox)
    return this.longest(day, Math.max(dayOf(this.setting.clock()) + this.setting.limits.keepMailDays, Math.ceil(held / HOURS)))
  }

  /** A refusal code, or nothing once the mark is durable. */
  async place(mark: HoldMark, client: Payer): Promise<number | undefined> {
    const { version, mailbox } = mark
    if (version !== 1) return MAIL_REFUSAL.malformed
    const least = isFileMail(mailbox) ? fileHoldBits(this.shelfOf(mailbox).measure(mailbox).bytes) : HOLD_WORK_BITS
    if (!grindHolds(holdWork(mark), least + this.surge, mark.work)) return MAIL_REFUSAL.work
    const known = this.hourOf(mailbox)
    const hour = Math.min(mark.untilHour, this.hour() + MAX_LIFE_DAYS * HOURS)
    if (hour <= Math.max(known, this.hour())) return undefined
    if (!known) {
      if (this.count >= this.setting.limits.holdMarks || !client.pays({ 'stored byte': RECORD_BYTES })) return MAIL_REFUSAL.busy
      this.count++
    }
    const value = new Uint8Array(4)
    new DataView(value.buffer).setUint32(0, hour)
    await this.setting.mail.commit([{ key: recordKey('h', mailbox), value }])
    this.apply(mailbox, hour)
    return undefined
  }

  async expire(): Promise<void> {
    for await (const some of this.setting.mail.entries(recordKey('h'))) {
      const over = some.filter(([, value]) => hourIn(value) <= this.hour())
      this.count -= over.length
      if (over.length) await this.setting.mail.commit(over.map(([key]) => ({ key })))
    }
  }

  /** What lies in the mailbox already stays as long as what will come. */
  private apply(mailbox: Uint8Array, hour: number): void {
    const shelf = this.shelfOf(mailbox)
    for (const handle of shelf.of(mailbox)) {
      const { day, until } = shelf.labelOf(handle)
      shelf.keepUntil(handle, Math.max(until, this.longest(day, Math.ceil(hour / HOURS))))
    }
  }

  private longest(day: number, until: number): number {
    return Math.min(day + MAX_LIFE_DAYS, until)
  }

  private hourOf(mailbox: Uint8Array): number {
    const value = this.setting.mail.getReadable(recordKey('h', mailbox))
    return value ? hourIn(value) : 0
  }

  private hour(): number {
    return Math.floor(this.setting.clock() / HOUR_MS)
  }
}

const hourIn = (value: Uint8Array): number => new DataView(value.buffer, value.byteOffset).getUint32(0)
