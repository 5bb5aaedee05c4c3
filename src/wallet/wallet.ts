/**
 * This account's money, open on this device: its record, its copy of the logs, and one lock around everything that touches a
 * spend. It opens with the first press, or by itself when a transfer or a voucher waits from before.
 */
import { hex, unhex } from '../base/bytes.ts'
import { Ends } from '../base/ends.ts'
import { signal } from '../base/signal.ts'
import { MINUTE_MS, now, sleep } from '../base/time.ts'
import type { Ground } from '../names/index.ts'
import type { Money } from '../registry/index.ts'
import { recordReplaced } from '../state/news.ts'
import { may } from '../vault/index.ts'
import { Account, LONG_AGO, type View } from './account/account.ts'
import type { LogsKeeper } from './logs.ts'
import type { Proving } from './prover/native.ts'
import { CUT, ended, isOwnCopy, readMaster, readRecord, writeRecord, type Line, type WalletRecord } from './record.ts'
import { follow, isSamePoint, newestPoint, type GridPoint } from './sync.ts'

export const seconds = (): number => Math.floor(now() / 1000)
const AGAIN_MS = MINUTE_MS
/** Points come every five minutes while enough relays agree. */
const LATE_S = 900

export interface House {
  ground: Ground
  logs: LogsKeeper
  prover: Proving
}

/** The record beside the account itself: each list has one room that changes it. */
export type Kept = Pick<WalletRecord, 'q' | 'p' | 'i' | 'x' | 'h' | 'm'>
const nothing = (): Required<Kept> => ({ q: [], p: [], i: [], x: [], h: 0, m: 0 })

export class Wallet {
  readonly moved = signal()
  readonly prices: Money
  kept = nothing()
  #account: Account | undefined
  #opening: Promise<Account> | undefined
  #master: Uint8Array | undefined
  #writes = 0
  #restoredAt = 0
  #skipped = 0
  #point: GridPoint | undefined
  #syncing: Promise<boolean> | undefined
  #askedAt = -Infinity
  #isBusy = false
  #proving = 0
  #isEnded = false
  /** Why there is no balance. */
  trouble = ''
  /** How far the look is that a balance waits for. */
  step: 'point' | 'tiles' | 'check' = 'point'

  /** Of all that goes on by itself for this wallet. */
  readonly ends = new Ends()

  constructor(readonly house: House) {
    this.prices = house.ground.chain.money
    // Another tab wrote, or another account is here: what was read before counts no more.
    this.ends.add(recordReplaced.on(() => this.reload()))
  }

  /** Where its keys come from. A network that starts over keeps its money, and accounts go on as they were. */
  get home(): Uint8Array {
    return this.prices.home ?? this.house.ground.chain.trust.chain
  }
  get account(): Account | undefined {
    return this.#account
  }
  /** The point that everything known of money belongs to. Nothing before the first whole look. */
  get point(): GridPoint | undefined {
    return this.#point
  }
  get isSyncing(): boolean {
    return this.#syncing !== undefined
  }
  get isBusy(): boolean {
    return this.#isBusy || this.#proving > 0
  }
  get isEnded(): boolean {
    return this.#isEnded
  }

  // ── The record ─────────────────────────────────────────────────────────────────────────────────────────────────

  /** Raises "readonly", or "newer" for a record that only a later version can read. */
  open(): Promise<Account> {
    if (this.#account) return Promise.resolve(this.#account)
    return (this.#opening ??= this.#open().finally(() => {
      this.#opening = undefined
      this.moved.emit()
    }))
  }

  async #open(): Promise<Account> {
    // Where the account has moved away from here, the other device gives the next numbers of codes and vouchers.
    if (!may('represent')) throw new Error('readonly')
    const record = readRecord(this.home)
    if (record === 'newer') throw new Error('newer')
    const master = readMaster()
    if (!master) throw new Error('readonly')
    const isOwn = record !== undefined && (await isOwnCopy(record, master, this.home))
    // Another tab's came in meanwhile: writing this one back would lose what was entered there.
    if (readRecord(this.home) !== record) return this.#open()
    const at = seconds()
    // Kept for good: what comes for codes of another device may be paid much later.
    const restoredAt = !record ? 0 : !isOwn ? at : Math.min(record.r ?? 0, at)
    const rules = { chain: this.house.ground.chain.trust.chain, home: this.home, prices: this.prices, grants: this.prices.grants }
    const account = new Account(rules, master, record && unhex(record.b), restoredAt)
    if (this.#isEnded) throw new Error('wiped')
    this.#master = master
    this.#writes = record?.g ?? 0
    this.#restoredAt = restoredAt
    this.#account = account
    this.#point = undefined
    const lines = record?.i ?? []
    this.kept = { q: record?.q ?? [], p: record?.p ?? [], x: record?.x ?? [], h: record?.h ?? 0, m: record?.m ?? 0, i: isOwn ? lines : this.#doubted(lines) }
    this.#skipped = record && !isOwn ? account.skip(record.n) : record?.n ?? 0
    if (!isOwn) await this.save()
    return account
  }

  /** True once it is on the disk. `besides`: what must be written in the same breath, such as a paid claim. */
  async save(besides?: () => void): Promise<boolean> {
    if (!this.#account || !this.#master || !may('represent')) return false
    const some = Object.fromEntries(Object.entries(this.kept).filter(([, value]) => (Array.isArray(value) ? value.length : value))) as Kept
    const record: WalletRecord = {
      v: 1, chain: hex(this.home), g: this.#writes + 1, ...(this.#restoredAt && { r: this.#restoredAt }), ...(this.#skipped && { n: this.#skipped }), b: hex(this.#account.backup()), ...some,
    }
    const isWritten = await writeRecord(record, this.#master, this.home, besides)
    if (isWritten) this.#writes = record.g
    this.moved.emit()
    return isWritten
  }

  /** Payments that were entered since this start: nobody else can have sent them, whatever copy this is. */
  readonly entered = new Set<string>()

  /**
   * What came with an old copy may have been paid since, whatever the copy says of it. It does not go by itself, and its person reads to
   * ask first: where nothing stood they would think that they had paid, and where "not sent" stood they might pay twice.
   */
  #doubted(lines: readonly Line[]): Line[] {
    return lines.map((line) => (this.entered.has(line.id) ? line : { ...line, ...ended(CUT) }))
  }

  /**
   * The record is an old copy. Where somebody only says so, the open account stays with all that is on its way, since it read the logs after
   * this start: it leaves out the codes that may have been given away, and what came with the copy.
   */
  wentBack(isHearsay: boolean): void {
    if (!isHearsay) this.entered.clear()
    if (!isHearsay || !this.#account) return this.reload()
    this.#restoredAt ||= LONG_AGO
    this.#skipped = this.#account.skip(this.#skipped || undefined)
    this.kept.i = this.#doubted(this.kept.i)
    void this.save()
  }

  /** Memory got ahead of the disk: what is written counts. */
  reload(): void {
    this.#account?.wipe()
    this.#account = this.#point = undefined
    this.kept = nothing()
    this.moved.emit()
  }

  // ── The logs ───────────────────────────────────────────────────────────────────────────────────────────────────

  /** True when the balance is known. */
  sync(): Promise<boolean> {
    return (this.#syncing ??= this.#sync().catch((error) => {
      this.trouble = String((error as Error).message)
      return false
    }).finally(() => {
      this.#syncing = undefined
      this.moved.emit()
    }))
  }

  /** For whoever looks on: no more than once a minute. */
  kick(): void {
    if (!this.#account || this.#syncing || now() - this.#askedAt < AGAIN_MS) return
    void this.sync()
  }

  async #sync(): Promise<boolean> {
    const account = await this.open()
    this.#askedAt = now()
    const { ground, logs } = this.house
    // Signers stood behind two blocks of one height: what either of them holds may still be taken back.
    if (ground.chain.isForked) throw new Error('frozen')
    this.#turn('point')
    const point = await newestPoint(ground, seconds()).catch((error) => {
      if (this.#point) return this.#point
      throw error
    })
    // A relay may be a little behind the one that was asked before.
    if (isSamePoint(this.#point, point) || point.height < (this.#point?.height ?? 0)) return true
    this.#turn('tiles')
    const failure = await follow(ground, logs, point)
    if (failure) throw new Error(`tiles:${failure}`)
    this.#turn('check')
    // By the block's own time: one relay alone may show an old one, and what is missing there can have come since.
    await account.scan(logs, point, point.slot)
    if (account !== this.#account) return false
    this.#point = point
    this.trouble = ''
    await this.onScan()
    return true
  }
  #turn(step: Wallet['step']): void {
    this.step = step
    if (!this.#point) this.moved.emit()
  }
  /** What follows from a newer point: vouchers that are there now, transfers that arrived. */
  onScan: () => Promise<void> = async () => {}
  /** Payments that go out again by themselves, and how often each did: nobody may read meanwhile that they did not arrive. */
  readonly again = new Map<string, number>()
  /** It left, and no relay said that it has it. */
  onUnsure: (nf1: string) => void = () => {}

  view(): View | undefined {
    return this.#point && { point: this.#point, isWhole: seconds() - this.#point.slot < LATE_S }
  }

  /** Up to when this device knows what was paid. */
  get seenUntil(): number {
    const view = this.view()
    return view?.isWhole ? seconds() : view?.point.slot ?? 0
  }

  // ── One at a time ──────────────────────────────────────────────────────────────────────────────────────────────

  /** Waits for its turn. */
  async alone<T>(work: () => Promise<T>): Promise<T> {
    while (this.isBusy && !this.#isEnded) await sleep(50)
    return this.hold(work)
  }

  async hold<T>(work: () => Promise<T>): Promise<T> {
    if (this.#isEnded) throw new Error('wiped')
    this.#isBusy = true
    this.moved.emit()
    try {
      return await work()
    } finally {
      this.#isBusy = false
      this.moved.emit()
    }
  }

  /** While a proof is made the notes are held: codes and balance may go on, another spend may not. */
  async lend<T>(work: () => Promise<T>): Promise<T> {
    this.#proving++
    this.#isBusy = false
    this.moved.emit()
    try {
      return await work()
    } finally {
      while (this.#isBusy && !this.#isEnded) await sleep(50)
      this.#isBusy = true
      this.#proving--
    }
  }

  wipe(): void {
    this.#isEnded = true
    this.ends.end()
    this.again.clear()
    this.reload()
    this.#master?.fill(0)
    this.#master = undefined
    this.house.prover.close()
    this.house.logs.end()
  }
}
