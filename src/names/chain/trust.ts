/** What is proven of the registry, kept over restarts. Nothing here is secret, but losing it would undo what liars earned. */
import { bytesEq, hex, unhex } from '../../base/bytes.ts'
import { messageOf } from '../../base/errors.ts'
import { now, sleep } from '../../base/time.ts'
import { nsReleaseCkpt } from '../../platform/index.ts'
import { bookHash, MAX_WEEKS, readGenesis, Trust, weekOf, type Checkpoint } from '../../registry/index.ts'
import { nsIdb } from '../../store/index.ts'
import { amSecondary } from '../../vault/index.ts'
import { decode, encode, fixed, list, record } from '../../wire/index.ts'
import { book as bookField, decodeWhole, hash, HEADER_SIZE, MAX_BOOK, n32, n64, POINT_SIZE, rest, sized, type BookRow } from '../../wire/names/index.ts'

const TRUST = 'trust'
const BOOK = 'book'
const STORE_TRIES = 3

const kept = record({
  genesis: hash,
  trust: sized(n32, 65_000),
  /** Rows of relays that proved a lie, and until when they are not asked: Unix seconds. */
  liars: list(record({ id: hash, until: n64 }), 128),
  /** When somebody last wanted anything of names: Unix seconds. */
  used: n64,
  /** Where signers stood behind two blocks at once; 0 while they never did. */
  fork: n32,
})
/** As the build writes it. */
const checkpoint = record({ point: fixed(POINT_SIZE), header: fixed(HEADER_SIZE), table: rest })
const keptBook = record({ genesis: hash, week: n32, rows: sized(n32, MAX_BOOK) })

export interface Kept {
  trust: Trust
  /** Milliseconds, as is `used`. */
  liars: [string, number][]
  used: number
  fork: number
  book: { week: number; rows: BookRow[] }
}

/** `baked`: what this page was built with, for a device that was away for long. */
export async function readTrust(genesis: Uint8Array, baked: Uint8Array | undefined): Promise<Kept> {
  const { file, block } = readGenesis(genesis)
  let trust = Trust.genesis(genesis)
  const id = trust.genesisId
  if (baked) take(trust, () => decode(checkpoint, baked))
  let liars: Kept['liars'] = []
  let used = 0
  let fork = 0
  let book: Kept['book'] = { week: block.week, rows: decodeWhole(bookField, file.book) }

  const names = await storedNames()
  const held = names.includes(TRUST) ? await readStored(TRUST, kept) : undefined
  if (held && bytesEq(held.genesis, id)) {
    const earlier = Trust.read(held.trust)
    // Whoever built this page has looked at what came before.
    fork = trust.pin.height > held.fork ? 0 : held.fork
    if (earlier.pin.height >= trust.pin.height) trust = earlier
    liars = held.liars.map(({ id, until }) => [hex(id), until * 1000])
    used = held.used * 1000
  }
  if (weekOf(now() / 1000) - trust.week > MAX_WEEKS) {
    // This page is older than any signer's word lasts. Its server may have the word of whoever published a newer one.
    const released = await nsReleaseCkpt()
    if (released) take(trust, () => ({ ...released, point: released.ckpt }))
  }
  const heldBook = names.includes(BOOK) ? await readStored(BOOK, keptBook) : undefined
  if (heldBook && bytesEq(heldBook.genesis, id)) book = { week: heldBook.week, rows: decodeWhole(bookField, heldBook.rows) }
  return { trust, liars, used, fork, book }
}

function take(trust: Trust, from: () => Checkpoint): void {
  try {
    trust.take(from())
  } catch (error) {
    console.warn('Zelna: names: a checkpoint is refused:', messageOf(error))
  }
}

/** A store without an answer is not an empty one: taken for that, all that is proven would begin anew. */
async function storedNames(): Promise<string[]> {
  for (let i = 1; ; i++) {
    const names = await nsIdb.keys()
    if (names) return names
    if (i === STORE_TRIES) throw new Error('the store of names does not answer')
    await sleep(1000 * i)
  }
}

async function readStored<T>(name: string, field: Parameters<typeof decodeWhole<T>>[0]): Promise<T | undefined> {
  try {
    const bytes = await nsIdb.get(name)
    return bytes ? decodeWhole(field, bytes) : undefined
  } catch {
    // Of another version: what it held can be proven again.
    return undefined
  }
}

/** One save at a time, each with what is newest when it begins. A tab that only reads keeps nothing: the other one knows more. */
export class TrustKeeper {
  readonly #write: () => Uint8Array
  #isDue = false
  #saving: Promise<void> | undefined

  constructor(trust: Trust, others: () => { liars: readonly [string, number][]; used: number; fork: number }) {
    this.#write = () => {
      const { liars, used, fork } = others()
      return encode(kept, {
        genesis: trust.genesisId, trust: trust.save(), used: Math.floor(used / 1000), fork,
        liars: liars.slice(-128).map(([id, until]) => ({ id: unhex(id), until: Math.floor(until / 1000) })),
      })
    }
  }

  save(): void {
    this.#isDue = !amSecondary()
    this.#saving ??= this.#run().finally(() => (this.#saving = undefined))
  }

  async #run(): Promise<void> {
    while (this.#isDue) {
      this.#isDue = false
      await nsIdb.put(TRUST, this.#write())
    }
  }
}

/** Raises unless these are the rows that the block names. */
export function readBook(rows: Uint8Array, expected: Uint8Array): BookRow[] {
  if (!bytesEq(bookHash(rows), expected)) throw new Error('another book of relays')
  return decodeWhole(bookField, rows.slice())
}

export async function keepBook(genesis: Uint8Array, week: number, rows: Uint8Array): Promise<void> {
  if (!amSecondary()) await nsIdb.put(BOOK, encode(keptBook, { genesis, week, rows }))
}
