/**
 * Spending a voucher. The note is marked on the disk before its secrets are used, and what names the entry lies there together with
 * the entry: no crash can spend it twice.
 */
import { hex, unhex } from '../../../base/bytes.ts'
import { messageOf } from '../../../base/errors.ts'
import { MINUTE_MS } from '../../../base/time.ts'
import { entryId, NET } from '../../../registry/index.ts'
import type { Disk } from '../../own/claiming.ts'
import { seconds } from '../../own/record.ts'
import type { Workers } from '../../stamps/miner.ts'
import type { FirstChain } from '../chain.ts'
import { SPEND_HOLD, type Outbox } from '../outbox.ts'
import { anchorOf } from '../rules/chain.ts'
import { unsigned } from '../rules/entries.ts'
import { SET, TYPE, type Spend } from '../rules/layouts.ts'
import { contextOf, proofHash, proveOpenly, PURPOSE, spendKey, TRANSPARENT, type Purpose } from '../rules/notes.ts'
import { leavesIn } from '../rules/trees.ts'
import { free, type Notes } from './notes.ts'
import type { KeptNote } from './record.ts'

type Hex = string

const STAMP_MS = 15 * MINUTE_MS

export interface Spending {
  purpose: Purpose
  context: Uint8Array
  ref?: string
  /** Of this one; else of the first that there is. */
  note?: Hex
  build(spend: Spend, proof: Uint8Array): Uint8Array
  /** In the same write as the entry. */
  besides?(job: Hex): void
}
export type SpendError = 'kMin' | 'unsupported' | 'offline' | 'none' | 'readonly' | 'busy'
export type Spent = { ok: true; job: Hex } | { err: SpendError }

export class Vouchers {
  readonly notes: Notes
  readonly #chain: FirstChain
  readonly #work: Workers
  readonly #outbox: Outbox
  readonly #disk: Pick<Disk, 'saveAhead'>
  #stop = new AbortController()

  constructor(house: { notes: Notes; chain: FirstChain; work: Workers; outbox: Outbox; disk: Pick<Disk, 'saveAhead'> }) {
    this.notes = house.notes
    this.#chain = house.chain
    this.#work = house.work
    this.#outbox = house.outbox
    this.#disk = house.disk
  }

  /** Why no voucher can be spent on this network now. */
  get obstacle(): 'soon' | 'kMin' | undefined {
    const { rules, pin } = this.#chain
    // The one proof there is shows a note's secrets to whoever carries it: never where notes are worth anything.
    if (rules?.proof !== TRANSPARENT || (NET as number) === 0) return 'soon'
    return pin.facts.live < rules.leastLive ? 'kMin' : undefined
  }
  get canSpend(): boolean {
    return !this.obstacle
  }

  async spend(wanted: Spending): Promise<Spent> {
    // Without the rules nobody can say that it is impossible.
    if (!(await this.#chain.readRules().catch(() => undefined))) return { err: 'offline' }
    if (this.obstacle) return { err: this.obstacle === 'kMin' ? 'kMin' : 'unsupported' }
    try {
      await this.notes.sync()
    } catch {
      return { err: 'offline' }
    }
    // Both of one block, even if a later sync brings others.
    const [pin, listed] = [this.notes.pin!, this.notes.list(SET.notes)!]
    const note = wanted.note ? this.notes.live.find(({ c }) => c === wanted.note) : this.notes.live[0]
    if (!note) return { err: 'none' }
    const { context, purpose, ref = null } = wanted
    this.notes.change(note.c, (note) => Object.assign(note, { st: 'spending', spend: { ctx: hex(context), ref, at: seconds() } }))
    if (!(await this.#disk.saveAhead())) return this.#give(note, 'readonly')

    const secrets = { nk: unhex(note.nk), rk: unhex(note.rk), commitment: unhex(note.c) }
    try {
      const statement = { root: pin.facts.notes.root, height: pin.block.height, nullifier: unhex(note.nf), context }
      const proof = proveOpenly(statement, secrets, leavesIn(listed))
      const stamp = await this.stamp(spendKey(purpose, statement, proof))
      const entry = wanted.build({ proof: TRANSPARENT, ...statement, proofHash: proofHash(proof), stamp }, proof)
      const job = hex(entryId(entry))
      const isKept = await this.#outbox.add({ kind: 'spend', ref: ref ?? undefined, entry, hold: SPEND_HOLD }, () => {
        this.notes.change(note.c, (note) => void (note.job = job))
        wanted.besides?.(job)
      })
      return isKept ? { ok: true, job } : this.#give(note, 'readonly')
    } catch (error) {
      const why = messageOf(error)
      console.info('Zelna: names: a voucher was not spent:', why)
      return this.#give(note, /abort|memory/.test(why) ? 'busy' : /no(Entry|Net|Blocks)|netBusy/.test(why) ? 'offline' : 'unsupported')
    } finally {
      secrets.nk.fill(0)
      secrets.rk.fill(0)
    }
  }

  /** Nothing of it left. */
  #give({ c }: KeptNote, err: SpendError): Spent {
    this.notes.change(c, (note) => free(note))
    return { err }
  }

  /** The payer works before any relay checks a proof. */
  async stamp(key: Uint8Array): Promise<{ height: number; number: number }> {
    const { stamp: work } = await this.#chain.readRules()
    const { pin } = this.#chain
    const late = AbortSignal.any([this.#stop.signal, AbortSignal.timeout(STAMP_MS)])
    return this.#work.mine({ key, height: pin.block.week, block: anchorOf(pin), work }, { signal: late, want: () => 'tap' })
  }

  /** Moves a note to what `to` is known by: a gift, or one of one's own whose secrets nobody else has. */
  move(note: Hex, to: Hex): Promise<Spent> {
    const commitment = unhex(to)
    return this.spend({
      purpose: PURPOSE.refresh, context: contextOf(PURPOSE.refresh, commitment), note,
      build: (spend, proof) => unsigned(TYPE.refresh, { spend, commitment }, proof),
    })
  }

  end(): void {
    this.#stop.abort()
  }
}
