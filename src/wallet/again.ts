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
  /** How often each was sent again. */
  readonly #tries = new Map<string, number>()
  readonly #clock

  /** `taken`: now a relay has it. */
  constructor(private readonly wallet: Wallet, private readonly taken: (nf1: string) => Promise<void>) {
    this.#clock = job({ name: 'payment again', needs: 'publish', due: () => this.#tries.keys(), run: (nf1) => this.#send(nf1) })
    wallet.onUnsure = (nf1) => {
      this.#tries.set(nf1, 0)
      this.#clock.later(nf1, WAIT)
    }
  }

  async #send(nf1: string): Promise<void> {
    const tries = this.#tries.get(nf1)! + 1
    this.#tries.set(nf1, tries)
    const isTaken = await this.wallet.alone(async () => {
      if (!(await this.wallet.sync())) return false
      const account = this.wallet.account!
      // It landed meanwhile, or this account is gone.
      if (!['sent', 'dead'].includes(account.stateOf(nf1))) return true
      return 'ok' in (await finish(this.wallet, account.retry(nf1), { isAgain: true }))
    }).catch(() => false)
    if (isTaken) await this.taken(nf1)
    if (isTaken || tries >= MOST) this.#tries.delete(nf1)
    else this.#clock.later(nf1, WAIT)
  }
}
