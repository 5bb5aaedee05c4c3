/**
 * Money that comes as text. A voucher is kept as soon as it was entered, whatever the network does, and moved to the balance by
 * itself once the log has its note. It is let go of only when the log says how it ended, or its code names no money at all.
 */
import { messageOf } from '../base/errors.ts'
import { job } from '../vault/index.ts'
import { amountText, codeKind, isSameCode } from '../registry/money/index.ts'
import { failureOf, type Failed } from './answers.ts'
import { note } from './history.ts'
import type { CodeEntry } from './record.ts'
import { finish } from './sending.ts'
import { seconds, type Wallet } from './wallet.ts'

const MOST = 32
const AGAIN: [number, number] = [5 * 60_000, 30 * 60_000]
/** What a code can be refused for ever for. Anything else may be this device's own trouble, and the code is money. */
const USELESS = /TooSmall|BadCode|WrongCode|^code:/

export interface Notice {
  id: number
  k: 'credited' | 'spent' | 'small' | 'bad'
  v: string
}

export class Vouchers {
  notices: Notice[] = []
  #lastNotice = 0
  /** By their codes: the spends that moved them in this run. */
  readonly #moves = new Map<string, string>()
  readonly #clock

  constructor(private readonly wallet: Wallet) {
    this.#clock = job({ name: 'vouchers', needs: 'publish', due: () => this.#ready().map(({ c }) => c), run: (code) => this.#move(code) })
  }

  get #all(): CodeEntry[] {
    return this.wallet.kept.p
  }
  #ready(): CodeEntry[] {
    return this.wallet.point ? this.#all.filter(({ c, l, s }) => l !== undefined && (!s || this.#isDead(c))) : []
  }
  /** Its move left in this run, and no block took it in time. */
  #isDead(code: string): boolean {
    const nf1 = this.#moves.get(code)
    return nf1 !== undefined && this.wallet.account?.stateOf(nf1) === 'dead'
  }
  waiting(): { at: number }[] {
    return this.#all.map(({ e }) => ({ at: e }))
  }

  async enter(typed: string): Promise<{ ok: true; kind: 'pending'; dup?: true } | Failed> {
    const text = typed.trim()
    try {
      if (codeKind(text) !== 'B') return { err: 'bad' }
      await this.wallet.open()
    } catch (error) {
      return failureOf(error)
    }
    if (this.#all.some(({ c }) => isSameCode(c, text))) return { ok: true, kind: 'pending', dup: true }
    if (this.#all.length >= MOST) return { err: 'vfull' }
    const entry: CodeEntry = { c: text, e: seconds() }
    this.wallet.kept.p = [...this.#all, entry]
    if (!(await this.wallet.save())) {
      this.wallet.kept.p = this.#all.filter((one) => one !== entry)
      return { err: 'readonly' }
    }
    if (this.wallet.point) void this.check()
    else void this.wallet.sync()
    return { ok: true, kind: 'pending' }
  }

  /** After each look at the logs: which notes are there, and which ended how. */
  async check(): Promise<void> {
    const { account, house } = this.wallet
    if (!account) return
    let isChanged = false
    for (const entry of this.#all) {
      try {
        const l = await account.enter(entry.c, house.logs, seconds())
        if (entry.l !== undefined) continue
        const found = { ...entry, l, v: this.#amountOf(l) }
        this.wallet.kept.p = this.#all.map((one) => (one === entry ? found : one))
        isChanged = true
      } catch (error) {
        const why = messageOf(error)
        if (USELESS.test(why)) this.#end(entry, why.includes('TooSmall') ? 'small' : 'bad')
        else if (!why.includes('AlreadyUsed')) continue
        const { fate, uv } = USELESS.test(why) ? { fate: undefined, uv: undefined } : account.fate(entry.c)
        if (fate === 'ours' && entry.s) this.#end(entry, 'credited', uv)
        else if (fate === 'ours' || fate === 'theirs') this.#end(entry, 'spent')
        isChanged = true
      }
    }
    if (isChanged) await this.wallet.save()
    this.#clock.look()
  }

  #amountOf(index: number): number {
    return this.wallet.account!.valueOf(index)
  }

  #end(entry: CodeEntry, k: Notice['k'], v?: number): void {
    this.wallet.kept.p = this.#all.filter(({ c }) => c !== entry.c)
    if (k === 'credited') note(this.wallet, { dir: 'in', kind: 'gift_in', state: 'final', v: amountText(v!), fee: '0,01' })
    this.notices = [...this.notices, { id: ++this.#lastNotice, k, v: v ? amountText(v) : '' }].slice(-8)
    this.wallet.moved.emit()
  }
  noticed(id: number): void {
    this.notices = this.notices.filter((notice) => notice.id > id)
  }

  async #move(code: string): Promise<void> {
    const entry = this.#all.find(({ c }) => c === code)
    if (!entry || entry.l === undefined || (entry.s && !this.#isDead(code))) return
    const sent = await this.wallet.alone(async () => {
      const account = this.wallet.account!
      const spend = entry.s ? account.retry(this.#moves.get(code)!) : account.sweep(this.wallet.view()!, entry.l!, 0, seconds())
      return finish(this.wallet, spend, {
        mark: () => {
          this.#moves.set(code, spend.nf1)
          this.wallet.kept.p = this.#all.map((one) => (one.c === code ? { ...one, s: 1 } : one))
        },
      })
    }).catch(failureOf)
    if (!('ok' in sent) && sent.err !== 'unsure') this.#clock.later(code, AGAIN)
  }
}

