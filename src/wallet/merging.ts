/** Small notes become one unasked, at most once a day and at a moment drawn by lot: nobody can tell what it is for. */
import { randomBytes } from '../core/index.ts'
import { job } from '../vault/index.ts'
import { finish } from './sending.ts'
import { seconds, type Wallet } from './wallet.ts'

const DAY_S = 86_400
/** Not at once after a start that comes late. */
const [REST_S, REST_MORE_S] = [180, 360]

const drawn = (below: number): number => randomBytes(4).reduce((sum, byte) => sum * 256 + byte, 0) % below

export class Merging {
  readonly #notBefore = seconds() + REST_S + drawn(REST_MORE_S)

  constructor(private readonly wallet: Wallet) {
    wallet.ends.own(job({ name: 'merge', needs: 'publish', due: () => (this.#isDue() ? ['merge'] : []), run: () => this.#merge() }))
  }

  #isDue(): boolean {
    const { account, kept, isBusy } = this.wallet
    return !isBusy && !!this.wallet.view()?.isWhole && !!account?.isScattered && kept.m > 0 && Math.max(kept.m, this.#notBefore) <= seconds()
  }

  /** After each look at the logs. */
  look(): void {
    if (!this.wallet.kept.m && this.wallet.account?.isScattered) this.#next(0)
  }
  #next(fromS: number): void {
    this.wallet.kept.m = seconds() + fromS + drawn(DAY_S)
    void this.wallet.save()
  }

  async #merge(): Promise<void> {
    await this.wallet.alone(async () => {
      const { wallet } = this
      if (!(await wallet.sync()) || !this.wallet.account?.isScattered) return
      const sent = await finish(wallet, wallet.account!.merge(wallet.view()!))
      if ('ok' in sent || sent.err === 'unsure') this.#next(DAY_S)
      else throw new Error(sent.err)
    })
  }
}
