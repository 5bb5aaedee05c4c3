/** What people do with vouchers: check and enter a text, show where one may go, give one away; and what happens to them unasked. */
import { bytesEq, hex, unhex } from '../../../base/bytes.ts'
import { withTimeout } from '../../../base/time.ts'
import { randomBytes } from '../../../core/index.ts'
import { world } from '../../../net/index.ts'
import { NET, Refusal, T0 } from '../../../registry/index.ts'
import { may } from '../../../vault/index.ts'
import type { Disk } from '../../own/claiming.ts'
import { seconds } from '../../own/record.ts'
import type { Done } from '../../types.ts'
import type { FirstChain } from '../chain.ts'
import { HOUR_HOLD, type Outbox } from '../outbox.ts'
import { readFirst, writeFirst, type Code } from '../rules/codes.ts'
import { unsigned } from '../rules/entries.ts'
import { SET, TYPE, type SetNumber } from '../rules/layouts.ts'
import { coinOf, conversionOf, noteOf } from '../rules/notes.ts'
import { askConversions, readConversions } from '../rules/sets.ts'
import { expo, type Notes } from './notes.ts'
import { changeVouchers, vouchersRecord, type Conversion, type KeptNote } from './record.ts'
import type { Vouchers } from './spending.ts'

type Hex = string

const HOUR = 3600
const DAY = 86_400
const CHECK_MS = 8000
const SETTLE_S = 120
const RESCAN_S = 600
/** Between two moves of notes that somebody gave: close together they would show that one person holds both. */
const APART_S = 300

export type Verdict = 'bad' | 'typo' | 'newer' | 'testnet' | 'isRecv' | 'spent' | 'otherDevice' | 'pendingOther' | 'ok' | 'okLater'
export interface Checked {
  res: Verdict
  kind?: 'N' | 'M'
}

/** What the screens show. */
export interface VouchersState {
  n: number
  /** On the whole network, and how many there have to be. */
  live: number
  kMin: number
  obstacle?: 'soon' | 'kMin'
  activating: boolean
}

function parse(text: string): Code | Verdict {
  try {
    return readFirst(text)
  } catch (error) {
    const { reason = '' } = error instanceof Refusal ? error : {}
    if (reason === 'Net' && (NET as number) === 0) return 'testnet'
    return reason === 'Checksum' || reason === 'Chars' ? 'typo' : reason === 'Newer' ? 'newer' : 'bad'
  }
}

/** Work counts in its week alone, and a relay holds what it took until the next full hour. */
const lastTake = (week: number): number => T0 + (week + 1) * 7 * DAY - HOUR

const isOpen = ({ st }: Conversion): boolean => st !== 'done' && st !== 'failed'

export class Wallet {
  readonly #chain: FirstChain
  readonly #notes: Notes
  readonly #vouchers: Vouchers
  readonly #outbox: Outbox
  readonly #disk: Pick<Disk, 'saveAhead'>
  readonly #moved: () => void
  #moveAt = 0
  /** Notes that this network's rules do not let move, and the rules. */
  readonly #stuck = new Map<Hex, Hex>()
  /** Coins whose work is being done. */
  readonly #busy = new Set<Hex>()
  #sawPin = ''

  constructor(house: { chain: FirstChain; vouchers: Vouchers; outbox: Outbox; disk: Pick<Disk, 'saveAhead'>; moved: () => void }) {
    this.#chain = house.chain
    this.#vouchers = house.vouchers
    this.#notes = house.vouchers.notes
    this.#outbox = house.outbox
    this.#disk = house.disk
    this.#moved = house.moved
  }

  get state(): VouchersState {
    const { notes, conv } = vouchersRecord()
    const { obstacle } = this.#vouchers
    return {
      n: this.#notes.live.length, live: this.#chain.pin.facts.live, kMin: this.#chain.rules?.leastLive ?? 64, ...(obstacle && { obstacle }),
      activating: conv.some(isOpen) || notes.some(({ act, st }) => act && st === 'spending'),
    }
  }

  // ── Texts ──────────────────────────────────────────────────────────────────────────────────────────────────────

  async check(text: string): Promise<Checked> {
    const code = parse(text)
    if (typeof code === 'string') return { res: code }
    if (code.kind === 'ZV1R') return { res: 'isRecv' }
    if (code.kind === 'ZX1R') return { res: 'bad' }
    const kind = code.kind === 'ZV1N' ? 'N' : 'M'
    const sets: SetNumber[] = kind === 'N' ? [SET.notes, SET.spent] : [SET.coins, SET.converted]
    const made = hex(code.kind === 'ZV1N' ? noteOf(code.nk, code.rk).commitment : coinOf(code.key))
    // One that no list has may have been made since.
    const isFresh = (sets.every((set) => this.#notes.isFresh(set)) && this.#notes.has(sets[0]!, made)) || (await withTimeout(this.#notes.sync(sets), CHECK_MS).then(() => true, () => false))
    if (!isFresh) return { res: 'okLater', kind }
    if (code.kind === 'ZV1N') {
      const { commitment, nullifier } = noteOf(code.nk, code.rk)
      if (this.#notes.has(SET.spent, hex(nullifier))) return { res: this.#wasElsewhere(this.#notes.find(hex(commitment))) ? 'otherDevice' : 'spent' }
      return this.#notes.has(SET.notes, hex(commitment)) ? { res: 'ok', kind } : { res: 'bad' }
    }
    const coin = coinOf(code.key)
    if (this.#notes.has(SET.converted, hex(coin))) return { res: 'spent' }
    if (!this.#notes.has(SET.coins, hex(coin))) return { res: 'bad' }
    return (await this.#isBeingConverted(coin)) ? { res: 'pendingOther' } : { res: 'ok', kind }
  }

  /** An own note that another copy of this account has spent. */
  #wasElsewhere = (note: KeptNote | undefined): boolean => !!note && note.src !== 'bearer' && note.st !== 'spent' && note.st !== 'spending'

  /** Words a check and decides nothing: a relay may hide or invent it. */
  async #isBeingConverted(coin: Uint8Array): Promise<boolean> {
    if (vouchersRecord().conv.some(({ m }) => m === hex(coin))) return false
    try {
      const { answer } = await this.#chain.road.call(askConversions())
      return readConversions(answer).some((open) => bytesEq(open, coin))
    } catch {
      return false
    }
  }

  /** It is the account's own as soon as this is true, whether or not anybody could check it yet. `isForName`: it is spent right away. */
  async enter(text: string, isForName = false): Promise<Done> {
    if (!may('represent')) return { err: 'readonly' }
    const code = parse(text)
    if (typeof code === 'string') return { err: code }
    if (code.kind === 'ZV1M') return this.#convert(code.key)
    if (code.kind !== 'ZV1N') return { err: 'bad' }
    const { c, st, src, nf } = this.#notes.take(code.nk, code.rk)
    if (st === 'gone' || st === 'spent') return { err: src === 'bearer' ? 'spent' : 'otherDevice' }
    if (st === 'wait' && this.#notes.has(SET.notes, c) && !this.#notes.has(SET.spent, nf)) this.#notes.change(c, (note) => void (note.st = 'live'))
    if (!(await this.#disk.saveAhead())) return { err: 'readonly' }
    const isLive = this.#notes.find(c)?.st === 'live'
    // Under way to a place of one's own it could pay for nothing.
    if (isForName) this.#moveAt = seconds() + APART_S
    void (isLive ? Promise.resolve() : this.#notes.sync()).then(() => this.#rescue(), () => {})
    this.#moved()
    return { ok: true }
  }

  async receiveCode(): Promise<{ text: string } | { err: string }> {
    if (!may('represent')) return { err: 'readonly' }
    const { recv, notes } = vouchersRecord()
    let commitment = notes.some(({ c, st }) => c === recv && st === 'wait') ? unhex(recv!) : undefined
    if (!commitment) {
      try {
        ;({ commitment } = await this.#notes.fresh('recv'))
      } catch (error) {
        return { err: isRestoring(error) ? 'offline' : 'readonly' }
      }
      changeVouchers((record) => void (record.recv = hex(commitment!)))
      if (!(await this.#disk.saveAhead())) return { err: 'readonly' }
    }
    return { text: writeFirst('ZV1R', { commitment }) }
  }

  async give(text: string): Promise<Done> {
    if (!may('represent')) return { err: 'readonly' }
    const code = parse(text)
    if (typeof code === 'string' || code.kind !== 'ZV1R' || this.#notes.find(hex(code.commitment))) return { err: 'notRecv' }
    const [note] = this.#notes.live
    if (!note) return { err: 'none' }
    const given = await this.#vouchers.move(note.c, hex(code.commitment))
    this.#moved()
    return 'ok' in given ? { ok: true } : given
  }

  // ── Coins ──────────────────────────────────────────────────────────────────────────────────────────────────────

  async #convert(key: Uint8Array): Promise<Done> {
    const coin = hex(coinOf(key))
    if (vouchersRecord().conv.some((one) => one.m === coin && isOpen(one))) return { ok: true }
    let c: Hex
    try {
      c = hex((await this.#notes.fresh('conv')).commitment)
    } catch (error) {
      return { err: isRestoring(error) ? 'offline' : 'readonly' }
    }
    const conversion: Conversion = { mk: hex(key), c, sigma: hex(randomBytes(32)), at: seconds(), st: 'commit', m: coin, commit: null, reveal: null }
    changeVouchers(({ conv }) => void conv.push(conversion))
    if (!(await this.#disk.saveAhead())) return { err: 'readonly' }
    void this.#convertAll()
    this.#moved()
    return { ok: true }
  }

  #changeConversion(c: Hex, change: Partial<Conversion>): void {
    changeVouchers(({ conv }) => void Object.assign(conv.find((one) => one.c === c) ?? {}, change))
  }

  async #convertAll(): Promise<void> {
    for (const one of vouchersRecord().conv) if (isOpen(one) && one.mk && !this.#busy.has(one.c)) await this.#convertOne(one).catch(() => {})
  }

  async #convertOne({ mk, c, sigma, st, commit, reveal }: Conversion): Promise<void> {
    const [key, commitment, secret] = [mk!, c, sigma].map(unhex) as [Uint8Array, Uint8Array, Uint8Array]
    try {
      // An entry that no relay took is made anew: the coin must not be lost to an outage.
      if (st === 'sent' && !this.#isAlive(commit)) this.#changeConversion(c, { st: 'commit', commit: null })
      else if (st === 'revealed' && !this.#isAlive(reveal)) this.#changeConversion(c, { st: 'sent', reveal: null })
      else if (st === 'commit') {
        if (seconds() > lastTake(this.#chain.pin.block.week)) return this.#outbox.nudge()
        this.#busy.add(c)
        const bound = conversionOf(key, commitment, secret)
        const stamp = await this.#vouchers.stamp(bound)
        const entry = unsigned(TYPE.convert, { coin: coinOf(key), bound, stamp })
        await this.#outbox.add({ kind: 'conversion', entry, hold: HOUR_HOLD, until: lastTake(stamp.height) }, (job) => this.#changeConversion(c, { st: 'sent', commit: job }))
      } else if (st === 'sent') {
        const { tookAt } = this.#outbox.find(commit!) ?? {}
        // It leaves at the next full hour, and stands in a block some time later: before that nobody takes the second one.
        if (!tookAt || seconds() < Math.ceil((tookAt + 1) / HOUR) * HOUR + SETTLE_S) return
        const entry = unsigned(TYPE.converted, { commit: unhex(commit!), key, commitment, sigma: secret })
        await this.#outbox.add({ kind: 'conversion', entry, hold: HOUR_HOLD }, (job) => this.#changeConversion(c, { st: 'revealed', reveal: job }))
        this.#lookLater()
      } else if (st === 'revealed') {
        const { tookAt } = this.#outbox.find(reveal!) ?? {}
        if (tookAt) this.#changeConversion(c, { revealedAt: tookAt })
      }
    } finally {
      this.#busy.delete(c)
      key.fill(0)
    }
  }

  /** Out, or taken. What was taken long ago is forgotten by the outbox, and by then its note is there or it failed. */
  #isAlive(job: Hex | null): boolean {
    const found = this.#outbox.find(job ?? undefined)
    return !!found && !found.dead
  }

  // ── Unasked ────────────────────────────────────────────────────────────────────────────────────────────────────

  #lookLater(): void {
    const at = seconds() + HOUR + Math.floor(world.random() * (HOUR + 1))
    changeVouchers((record) => void (record.actSync = Math.min(record.actSync || Infinity, at)))
  }

  /** Whoever gave a note as text may have kept a copy: it moves to one of one's own, as soon as that is possible. */
  async #rescue(): Promise<void> {
    const at = seconds()
    if (at < this.#moveAt || !this.#vouchers.canSpend) return
    const rules = hex(this.#chain.pin.block.params)
    const note = this.#notes.live.find(({ c, src, job, rfNext = 0 }) => src === 'bearer' && !job && at >= rfNext && this.#stuck.get(c) !== rules)
    if (!note) return
    this.#moveAt = at + APART_S + expo(APART_S)
    this.#notes.change(note.c, (note) => {
      note.rfN = (note.rfN ?? 0) + 1
      note.rfNext = at + Math.min(DAY, HOUR * 2 ** (note.rfN - 1)) + expo(HOUR)
      note.act = true
    })
    const own = await this.#notes.fresh('refresh').catch(() => undefined)
    if (!own) return
    const moved = await this.#vouchers.move(note.c, hex(own.commitment))
    // Not before: until the note is on its way nothing says that there will be something to see.
    if ('ok' in moved) return this.#lookLater()
    this.#notes.drop(hex(own.commitment))
    // A disk that refuses once is no reason to leave it to its giver.
    if (moved.err === 'unsupported') this.#stuck.set(note.c, rules)
  }

  async tick(): Promise<void> {
    await this.#notes.noteNew()
    if (!this.#chain.rules && vouchersRecord().notes.length) await this.#chain.readRules().catch(() => {})
    const { notes, conv, ctr, rescan, nextSync, actSync } = vouchersRecord()
    const at = seconds()
    const isWaiting = notes.some(({ st }) => st === 'wait' || st === 'spending') || conv.some(isOpen)
    const isActive = conv.some(({ st }) => st === 'sent' || st === 'revealed') || notes.some(({ act, st }) => act && st === 'spending')
    const isDue = isActive && !!actSync && at >= actSync
    if (isDue || (!isActive && actSync)) changeVouchers((record) => void (record.actSync = isDue ? at + HOUR : 0))
    const pin = hex(this.#chain.pin.id)
    const hasMoved = pin !== this.#sawPin
    this.#sawPin = pin
    if ((notes.length || ctr || rescan) && (isDue || at >= nextSync || (isWaiting && hasMoved))) {
      await this.#notes.sync().catch(() => {
        if (rescan) changeVouchers((record) => void (record.nextSync = at + RESCAN_S))
      })
    }
    await this.#rescue()
    await this.#convertAll()
  }
}

const isRestoring = (error: unknown): boolean => error instanceof Error && error.message === 'restoring'
