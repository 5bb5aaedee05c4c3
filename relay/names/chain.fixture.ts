/** A registry in one process whose blocks are made by hand, at any time. */
import { gConcat, hex } from '../../src/base/bytes.ts'
import { ed25519Public, ed25519Sign, randomBytes, x25519Public } from '../../src/core/index.ts'
import {
  blockId, digest, isShare, keyFrom, LINE_S, mapKey, openShare, sealStatement, tableHash, Trust, TRIAL_WORK, weekOf, writeBody, writeCertificate,
  writeGenesis,
} from '../../src/registry/index.ts'
import { encode } from '../../src/wire/index.ts'
import {
  BLOCK, claimPayment, ENTRY, header as headerField, readBody, readEntry, writeEntry, type NameState,
} from '../../src/wire/names/index.ts'
import { Store } from '../store.ts'
import { readClaim } from './claim.ts'
import { claimOf, type TestClaim } from './network.fixture.ts'
import { inherit, storeOf } from './older.ts'
import type { Block } from './order.ts'
import { State } from './state.ts'

export const DAY = 86_400
/**
 * `Date.UTC` counts months from 0 and gives milliseconds, so this is 1 December 2026 in seconds.
 */
export const START = Date.UTC(2026, 11, 1) / 1000

/** Below the order of the field that notes are numbers of. */
export const randomNote = (): Uint8Array => gConcat(new Uint8Array(1), randomBytes(31))

/** Three relays, whose secrets the test has. */
export class Chain {
  /**
   * Each secret serves twice: its X25519 key opens shares in `keyOf`, its Ed25519 key signs in
   * `certify`.
   */
  readonly secrets: Uint8Array[]
  readonly genesis: Uint8Array
  readonly trust: Trust
  /**
   * Set by `open`, as are `store` and `tip`: nothing below works before it.
   */
  state!: State
  private store!: Store
  /**
   * The last line block made here and those after it, oldest first; empty until there is one.
   */
  private blocks: Block[] = []
  private tip!: Pick<Block, 'id' | 'header'>

  constructor(private readonly folder: string, before?: Chain) {
    this.secrets = before?.secrets ?? Array.from({ length: 3 }, () => randomBytes(32))
    // With `before`, the same stations begin a new chain, whose genesis carries the header of the
    // old one's head.
    this.genesis = writeGenesis({
      now: START + 3600, work: TRIAL_WORK, ...(before && { older: encode(headerField, before.state.head.block) }),
      stations: this.secrets.map((secret, i) => ({
        key: x25519Public(secret), voteKey: ed25519Public(secret), operator: `${i}`, host: 'localhost', port: i, keepMailDays: 30,
        reward: new Uint8Array(32).fill(i + 1),
      })),
    })
    this.trust = Trust.genesis(this.genesis)
  }

  async open(): Promise<this> {
    this.store = await Store.open(storeOf(this.folder, this.trust.chain))
    // Goes before `State.open`, so that the state opens on a store that already has what it
    // inherits.
    await inherit(this.store, this.folder, this.genesis)
    this.state = await State.open(this.store, this.genesis)
    this.tip = this.state.written.line
    return this
  }
  close(): Promise<void> {
    return this.store.close()
  }

  /** The next block, which all others make final at once. */
  async add(slot: number, ...entries: Uint8Array[]): Promise<Block> {
    const before = this.tip.header
    // Whole line spans since `START`: a slot of `START + 2 * LINE_S` gives 2, one second earlier
    // gives 1. The first block to reach a new height is the line block.
    const height = Math.floor((slot - START) / LINE_S)
    const isLine = height > before.height
    // The block after a turn is the first of the new week; the turn itself still belongs to the
    // old one.
    const week = before.flags & BLOCK.turn ? weekOf(before.slot) : before.week
    const turn = weekOf(slot) > week ? weekOf(slot) : undefined
    const after = isLine ? this.state.after(this.blocks, slot, turn) : undefined
    // Roots change in line blocks alone, others repeat those of their parent. A new week that
    // begins between lines waits too: only a line block gets the turn flag.
    const header = {
      ...before, ...after?.roots, nextTable: after?.table ? tableHash(after.table) : new Uint8Array(32), flags: isLine ? BLOCK.line | (turn ? BLOCK.turn : 0) : 0, week, height, slot,
      number: before.number + 1, parentSlot: before.slot, parent: this.tip.id, entries: digest('entries', ...entries),
    }
    const block: Block = { id: blockId(header), header, entries, settled: header.number - 1 }
    const shown = this.blocks
    this.blocks = [...this.blocks, block]
    this.tip = block
    if (isLine) {
      // The certificate is made before the state moves on, so the old table signs a turn.
      await this.state.certified(block, this.certify(block.id), shown)
      // The line block stays in the list: its roots were made without its own entries, which count
      // from the next line on.
      this.blocks = [block]
    }
    return block
  }

  private certify(id: Uint8Array): Uint8Array {
    const rows = this.state.rows
    const signatures = this.secrets.map((secret) => {
      const key = ed25519Public(secret)
      // Signatures go by row of the table, whose order need not be that of `secrets`.
      return [rows.findIndex(({ voteKey }) => hex(voteKey) === hex(key)), ed25519Sign(secret, key, sealStatement(id))] as const
    })
    return writeCertificate(rows, new Map(signatures))
  }

  /** A claim over the newest certified block. */
  claim(name: string): TestClaim & { frame: Uint8Array } {
    const { block, id } = this.state.head
    const trust = Object.assign(Object.create(this.trust) as Trust, {})
    // Own properties hide those of `this.trust`, which itself stays as it was.
    Object.defineProperties(trust, {
      pin: { value: { week: block.week, height: block.height, time: block.slot, id } }, rows: { value: this.state.rows }, week: { value: this.state.week },
      chain: { value: this.state.chain },
    })
    const claim = claimOf(name, { trust }, block.slot)
    const thing = (claim.thing as { claim: Uint8Array }).claim
    // The frame stands at the front of `thing`, and its length follows from the number in bytes 1
    // and 2: 300 there gives 7 + 300 + 128 = 435 bytes.
    const frame = thing.subarray(0, 7 + new DataView(thing.buffer, thing.byteOffset).getUint16(1) + 128)
    return { ...claim, frame }
  }

  /** The same claim with a payment, whose proof nobody looks at here. */
  paid<C extends { frame: Uint8Array }>(claim: C, out: number, nullifiers = [randomNote(), randomNote()]): C {
    const { type, body: bytes, auth } = readEntry(claim.frame)
    const payment = encode(claimPayment, {
      height: 0, nullifier1: nullifiers[0]!, nullifier2: nullifiers[1]!, commitment1: randomNote(), commitment2: randomNote(), out,
      note1: randomBytes(122), note2: randomBytes(122), proofHash: randomBytes(32),
    })
    // Name and `auth` stay, and the id comes from these two, so `claim.id` still fits. Passing the
    // same `nullifiers` twice gives two claims that spend the same notes.
    const body = writeBody(ENTRY.claim, { ...readBody(ENTRY.claim, bytes), refund: randomNote(), payment })
    return { ...claim, frame: writeEntry({ type, body, auth }) }
  }

  /** What the leaders add once enough holders have opened their shares. */
  keyOf({ frame, id }: { frame: Uint8Array; id: Uint8Array }): Uint8Array {
    const { body, owner } = readClaim(frame)
    // Keyed by place among the claim's shares, not by row. Shares that do not open or do not fit
    // are left out; enough must remain for `keyFrom`.
    const shares = new Map(body.holders.shares.flatMap(({ row }, place) => {
      const secret = this.secrets.find((one) => hex(x25519Public(one)) === hex(this.state.rows[row]!.key))!
      const share = openShare(secret, this.state.rows[row]!, place, body, owner)
      return share && isShare(body, place, share) ? [[place, share] as const] : []
    }))
    return writeEntry({ type: ENTRY.key, body: writeBody(ENTRY.key, { claim: id, key: keyFrom(body, shares)! }), auth: new Uint8Array(0) })
  }

  /** Taken within the minute from `slot` on. */
  async take(slot: number, name: string): Promise<TestClaim> {
    await this.add(slot)
    // Made after the first block, since a claim pins the head of that moment. The state moves with
    // line blocks alone, so `nameOf` shows the name only once a later line is added.
    const claim = this.claim(name)
    await this.add(slot + 5, claim.frame)
    await this.add(slot + 10, this.keyOf(claim))
    await this.add(slot + 30)
    return claim
  }

  nameOf(claim: TestClaim): NameState | undefined {
    return this.state.name(mapKey(claim.name.index, 5))
  }
  ownerOf(claim: TestClaim): string {
    // An unknown name gives an empty string and does not raise.
    return hex(this.nameOf(claim)?.ownerKeyHash ?? new Uint8Array(0))
  }
}

