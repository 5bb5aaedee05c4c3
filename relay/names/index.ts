/** The registry of names in a relay: nothing until it is given the file that the network's registry begins with. */
import { bytesEq, hex } from '../../src/base/bytes.ts'
import { sleep, span } from '../../src/base/time.ts'
import { chainId, foreignRules, readGenesis, Refusal } from '../../src/registry/index.ts'
import { CAPABILITY } from '../../src/wire/index.ts'
import type { Handlers } from '../handlers.ts'
import { nothing, type Goods } from '../links/goods.ts'
import type { RegistryWord } from '../links/messages.ts'
import { unknown } from '../reception.ts'
import { LITTLE } from '../shares.ts'
import type { Store } from '../store.ts'
import { Registry, type RegistryHouse } from './registry.ts'

const AGAIN_MS = 5000

export class Names {
  private registry: Registry | undefined
  private change: Promise<void> = Promise.resolve()
  private isOver = false
  /** The file that was given last. */
  private latest: Uint8Array | undefined

  constructor(private readonly house: RegistryHouse) {}

  /** What this relay says of it to whoever connects. */
  get offers(): bigint {
    return this.registry ? CAPABILITY.names2 : 0n
  }

  readonly handlers: Handlers<'Names' | 'Stem'> = {
    Names: {
      price: LITTLE,
      isApart: true,
      answer: async ({ version, type, body }) => this.registry ? this.registry.answers.open(version, type, body) : unknown,
    },
    Stem: {
      price: { cell: 1 },
      isApart: true,
      answer: async (request, client) => this.registry ? this.registry.stems.answer(request, client) : unknown,
    },
  }

  /** Without a registry nobody knows whose a record is: nothing is wanted. */
  readonly goods = { record: this.goodsOf('record'), request: this.goodsOf('request'), drain: this.goodsOf('drain') }

  /** What lies in it counts among all that this relay holds. */
  get stores(): readonly Store[] {
    return this.registry ? [this.registry.store] : []
  }

  heard(word: RegistryWord, from: Uint8Array): void {
    this.registry?.peers.heard(word, from)
  }

  /** Another file is another network: what was kept of the one before stays where it is. */
  async begin(genesis: Uint8Array): Promise<void> {
    const foreign = foreignRules(genesis)
    if (foreign) throw new Error(foreign)
    // What is no such file ends nothing.
    readGenesis(genesis)
    this.latest = genesis
    await (this.change = this.change.catch(() => {}).then(async () => {
      const before = this.registry
      if (before && bytesEq(before.chain, chainId(genesis))) return
      this.registry = undefined
      await before?.stop()
      this.registry = await this.open(genesis)
      if (!this.registry) return
      this.house.journal.tell(`names: this relay takes part in the registry ${hex(this.registry.chain).slice(0, 16)}`)
    }))
  }

  /** Nobody looks at the file again before it changes: where the disk fails just now it is tried until it works, or until there is another file. */
  private async open(genesis: Uint8Array): Promise<Registry | undefined> {
    while (!this.isOver && this.latest === genesis) {
      try {
        return await Registry.open(genesis, this.house)
      } catch (error) {
        if (error instanceof Refusal) throw error
        this.house.journal.trouble(error)
        await sleep(span(AGAIN_MS))
      }
    }
    return undefined
  }

  /** Once a day. */
  async expire(): Promise<void> {
    await this.registry?.expire()
  }

  async stop(): Promise<void> {
    this.isOver = true
    await this.change.catch(() => {})
    await this.registry?.stop()
  }

  private goodsOf(kind: 'record' | 'request' | 'drain'): Goods {
    return {
      knows: (reference) => this.registry?.goods[kind].knows(reference) ?? true,
      ...(kind !== 'drain' && { read: (reference) => this.registry?.goods[kind].read?.(reference) }),
      take: async (bytes, from) => this.registry?.goods[kind].take(bytes, from) ?? true,
      held: (box) => this.registry?.goods[kind].held(box) ?? nothing(),
    }
  }
}
