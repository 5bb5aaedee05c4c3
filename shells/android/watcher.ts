/**
 * Rings while the client is closed. It holds a line to a relay or two, hears what comes into the boxes that the client named,
 * and knows of each only how a deposit ends that is worth a ring. The list lives in memory alone.
 */
import type { RelaySocket } from '../../relay/direct.ts'
import { Line } from '../../relay/links/line.ts'
import { bytesEq, unhex } from '../../src/base/bytes.ts'
import { coreInit } from '../../src/core/index.ts'
import type { NativeTarget } from '../../src/net/types.ts'
import type { Methods } from '../bridge.ts'
import type { Notice } from '../notices.ts'

interface Watched {
  relays: { open: NativeTarget; key: string; watch: string }[]
  hello: string
  expect: string
  title: string
  body: string
}
const AGAIN_MS = 5000
const TAIL = 16
const ANY = new Uint8Array(TAIL)

export class Watcher {
  /** The last set, for whoever wants to see that it tells nothing. */
  set: Watched | undefined
  #live = true
  /** Raised with every change: lines of an older set end. */
  #turn = 0
  #lines: Line[] = []
  /** Two relays tell of the same deposit. */
  #rung = new Set<number>()
  /** Lines that listen now. */
  get listening(): number {
    return this.#lines.length
  }

  constructor(private readonly show: (notice: Notice) => void, private readonly dial: (relay: NativeTarget) => Promise<RelaySocket>) {}

  readonly methods: Methods = {
    'ZelnaVault.watchSet': ({ cfg, live }: { cfg: string; live: boolean }) => {
      this.set = JSON.parse(cfg) as Watched
      this.#live = live
      this.#start()
    },
    'ZelnaVault.watchClear': () => {
      this.set = undefined
      this.#start()
    },
  }

  #start(): void {
    const turn = ++this.#turn
    for (const line of this.#lines.splice(0)) line.close()
    this.#rung.clear()
    // An unlocked page polls by itself.
    if (this.set && !this.#live) for (const relay of this.set.relays) void this.#listen(this.set, relay, turn)
  }

  stop(): void {
    this.set = undefined
    this.#start()
  }

  async #listen(set: Watched, { open, key, watch }: Watched['relays'][number], turn: number): Promise<void> {
    try {
      await coreInit()
      const line = await Line.open(await this.dial(open), unhex(key))
      if (turn !== this.#turn) return line.close()
      const expected = Buffer.from(set.expect, 'base64')
      line.onPush = (push) => {
        if (push.kind !== 'WatchHit' || this.#rung.has(push.index)) return
        const tail = expected.subarray(push.index * TAIL, (push.index + 1) * TAIL)
        if (!bytesEq(tail, ANY) && !bytesEq(tail, push.tail)) return
        this.#rung.add(push.index)
        this.show({ title: set.title, body: set.body })
      }
      await line.ask(Buffer.from(set.hello, 'base64'))
      const answer = await line.ask(Buffer.from(watch, 'base64'))
      if (answer.kind !== 'Ok') throw new Error(`the relay refused: ${answer.kind}`)
      if (turn !== this.#turn) return line.close()
      this.#lines.push(line)
      await new Promise<void>((resolve) => {
        line.onEnd = resolve
        if (!line.isOpen) resolve()
      })
      this.#lines = this.#lines.filter((one) => one !== line)
    } catch {
      // No network, or a relay that is down.
    }
    if (turn === this.#turn) setTimeout(() => turn === this.#turn && void this.#listen(set, { open, key, watch }, turn), AGAIN_MS).unref()
  }
}
