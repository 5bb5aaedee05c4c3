/** The work that entries carry, over a certified block: so much that nobody makes a million of them. */
import { gConcat, NOTHING, u64be } from '../base/bytes.ts'
import { argon2idInPlace, sha256 } from '../core/index.ts'
import { encode } from '../wire/index.ts'
import { stamp, STAMP_SIZE, type Stamp, type Work } from '../wire/names/index.ts'
import { digest, NET } from './hashes.ts'

export type { Stamp, Work }

/**
 * What the work of an entry is bound to: all of it but the stamp itself. `claimer`: who claims a name, which the body of a claim
 * does not say; else one stamp would do for any number of owners.
 */
export const stampKey = (type: number, body: Uint8Array, claimer: Uint8Array = NOTHING): Uint8Array =>
  digest('stamp/bind2', Uint8Array.of(type), claimer, body.subarray(0, body.length - STAMP_SIZE))

export interface Task {
  key: Uint8Array
  height: number
  block: Uint8Array
  work: Work
}

const targetOf = (difficulty: number): bigint => (2n ** 64n - 1n) / BigInt(Math.max(1, Math.floor(difficulty)))

const NUMBER_AT = 69

/** Tries numbers. Nothing where the cheap first condition fails already: most numbers do, so all tries share their bytes. */
function trier({ key, height, block, work }: Task): (number: number) => bigint | undefined {
  const run = gConcat(Uint8Array.of(NET), key, u64be(height).subarray(4), block, new Uint8Array(8))
  const view = new DataView(run.buffer)
  const salt = block.subarray(0, 16)
  return (number) => {
    view.setUint32(NUMBER_AT, Math.floor(number / 2 ** 32))
    view.setUint32(NUMBER_AT + 4, number % 2 ** 32)
    const first = sha256(run)
    for (let bit = 0; bit < work.preBits; bit++) if (first[bit >> 3]! & (0x80 >> (bit & 7))) return undefined
    const value = argon2idInPlace(run, salt, work.memoryKiB, work.passes)
    if (!value) throw new Error('no memory for the work')
    return new DataView(value.buffer, value.byteOffset).getBigUint64(0)
  }
}

/** Goes on from `from` for at most `runs` costly tries, so that a thread can tell how far it is, and stop. */
export function search(task: Task, from: number, runs: number): { found?: Stamp; next: number } {
  const target = targetOf(task.work.difficulty)
  const valueOf = trier(task)
  let number = from
  for (let made = 0; made < runs; number++) {
    const value = valueOf(number)
    if (value === undefined) continue
    made++
    if (value <= target) return { found: { height: task.height, number }, next: number + 1 }
  }
  return { next: number }
}

export function isWorked(task: Task, number: number): boolean {
  const value = trier(task)(number)
  return value !== undefined && value <= targetOf(task.work.difficulty)
}

export const writeStamp = (value: Stamp): Uint8Array => encode(stamp, value)
