/**
 * No relay said that it has a payment that left: the same one goes out again, a few times. Whatever became of the others, only
 * one of them can land.
 */
import { MINUTE_MS } from '../base/time.ts'
import { job } from '../vault/index.ts'
import { finish } from './sending.ts'
import type { Wallet } from './wallet.ts'

const WAIT: [number, number] = [2 * MINUTE_MS, 10 * MINUTE_MS]
const MOST = 3

export class Again {
  readonly #clock

  /** `taken`: now a relay has it. */
  constructor(private readonly wallet: Wallet, private readonly taken: (nf1: string) => Promise<void>) {
    this.#clock = wallet.ends.own(job({ name: 'payment again', needs: 'publish', due: () => wallet.again.keys(), run: (nf1) => this.#send(nf1) }))
    wallet.onUnsure = (nf1) => {
      wallet.again.set(nf1, 0)
      this.#clock.later(nf1, WAIT)
    }
  }

  async #send(nf1: string): Promise<void> {
    const { again } = this.wallet
    const end = await this.wallet.alone(async () => {
      if (!(await this.wallet.sync())) return undefined
      // A higher fee may have brought it meanwhile.
      if (!again.has(nf1)) return 'over'
      const account = this.wallet.account!
      const state = account.stateOf(nf1)
      if (state === 'included') return 'taken'
      // Lost; or the account was read anew, and then the log alone can tell what became of it.
      if (state !== 'sent' && state !== 'dead') return 'over'
      again.set(nf1, again.get(nf1)! + 1)
      return 'ok' in (await finish(this.wallet, account.retry(nf1), { isAgain: true })) ? 'taken' : undefined
    }).catch(() => undefined)
    if (!again.has(nf1)) return
    if (end === 'taken') await this.taken(nf1)
    if (end || again.get(nf1)! >= MOST) again.delete(nf1)
    else this.#clock.later(nf1, WAIT)
  }
}
