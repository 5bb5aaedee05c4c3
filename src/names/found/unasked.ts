/**
 * What happens unasked, and only while somebody uses names: the newest block is proven now and then, names of contacts are looked
 * up again, and a random one among them, so that a relay cannot tell who is known to whom by when it is asked.
 */
import { DAY_MS, isDue, MINUTE_MS, now, span } from '../../base/time.ts'
import { randomBytes } from '../../core/index.ts'
import { anyReady } from '../../net/index.ts'
import type { Registry } from '../chain/index.ts'
import { keepPin, pins } from './pins.ts'
import type { Found } from './resolve.ts'

const HEAD_MS = 5 * MINUTE_MS
/** While the device is behind; twice as long after each failure. */
const CATCH_UP_MS = 30_000
const LOOK_MS = 10 * MINUTE_MS
/** What one look takes. */
const LOOK_S = 5
/** A lookup of nobody every three days or so. */
const DUMMY = 1 / 432
const REFRESH_MS = DAY_MS
const REFRESH_MORE_MS = DAY_MS / 2

type Item = 'head' | 'names'
type Followed = Pick<Registry, 'isUsed' | 'isBehind' | 'failures' | 'proveNewest'>

export class Unasked {
  readonly #chain: Followed
  readonly #found: Found
  readonly #next: Record<Item, number> = { head: now() + CATCH_UP_MS, names: now() + LOOK_MS }
  #isOver = false

  constructor(chain: Followed, found: Found) {
    this.#chain = chain
    this.#found = found
  }

  due(): Item[] {
    if (this.#isOver || !this.#chain.isUsed || !anyReady('anonCh')) return []
    // Behind since a press or a start: the next step comes sooner than was planned.
    if (this.#chain.isBehind) this.#next.head = Math.min(this.#next.head, now() + this.#catchUpMs())
    return (['head', 'names'] as const).filter((item) => isDue(this.#next[item], LOOK_MS))
  }

  async run(item: string): Promise<void> {
    if (item === 'head') {
      this.#next.head = now() + span(HEAD_MS)
      await this.#chain.proveNewest()
      if (this.#chain.isBehind) this.#next.head = now() + this.#catchUpMs()
    } else {
      this.#next.names = now() + span(LOOK_MS)
      await this.#refresh()
    }
  }

  /** Until the next look at the network, while the device is behind it. */
  get left(): { leftS?: number } {
    return this.#chain.isBehind && this.#chain.isUsed ? { leftS: Math.max(0, Math.round((this.#next.head - now()) / 1000)) + LOOK_S } : {}
  }

  end(): void {
    this.#isOver = true
  }

  #catchUpMs(): number {
    const wait = Math.min(HEAD_MS, CATCH_UP_MS * 2 ** Math.min(this.#chain.failures, 4))
    return span(wait * (0.87 + 0.26 * Math.random()))
  }

  /** One name of those that are due, at a time of its own. */
  async #refresh(): Promise<void> {
    const due = Object.entries(pins()).filter(([, { contact, bm, nx = 0 }]) => (contact || bm) && nx * 1000 <= now())
    const picked = due[randomBelow(due.length)]
    if (!picked) {
      if (Math.random() < DUMMY) await this.#chain.proveNewest()
      return
    }
    const [name, pin] = picked
    const isFirst = pin.nx === undefined
    const wait = isFirst ? Math.random() * DAY_MS : REFRESH_MS - Math.log(1 - Math.random()) * REFRESH_MORE_MS
    keepPin(name, { ...pin, nx: Math.round((now() + wait) / 1000) })
    if (!isFirst) await this.#found.resolve(name, { fresh: true, unasked: true })
  }
}

const randomBelow = (most: number): number => new DataView(randomBytes(4).buffer).getUint32(0) % Math.max(1, most)
