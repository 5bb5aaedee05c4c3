/** Sealed cells through an entry, each with the little work that it asks for. */
import { sleep } from '../../base/time.ts'
import { work_grind } from '../../core/index.ts'
import { digest } from '../../registry/index.ts'
import { decode, encode } from '../../wire/index.ts'
import { STEM, STEM_ANSWER, STEM_CODE, stampedCell, taken } from '../../wire/names/index.ts'
import type { Entry } from './entry.ts'
import { Trouble } from './trouble.ts'

/** No honest entry asks for more. */
const MOST_BITS = 26
/** More would hold up the page: another entry is quicker. */
const PAGE_BITS = 16
const MOST_STAMPS = 4
const SLICE = 2 ** 13

export type CellAnswer = { kind: 'reply'; sealed: Uint8Array } | { kind: 'code'; code: number }

/** `wanted` is asked right before the cell leaves. */
export async function sendCell(entry: Entry, type: typeof STEM.call | typeof STEM.push | typeof STEM.stream, cell: Uint8Array, wanted = () => true): Promise<CellAnswer> {
  for (let stamps = 0; stamps < MOST_STAMPS; stamps++) {
    const bits = entry.bits
    const stamp = await stampOf(cell, bits)
    if (!wanted()) throw new Trouble('policy')
    const answer = await entry.ask('Stem', type, encode(stampedCell, { stamp, cell }))
    if (answer.type === STEM_ANSWER.reply && type === STEM.call) return { kind: 'reply', sealed: answer.body }
    const code = codeOf(entry, answer.type, answer.body)
    if ((code & 0xff00) !== STEM_CODE.restamp) return { kind: 'code', code }
    // Against the work of this very cell: another one under way may have raised the price already.
    const asked = code & 0xff
    if (asked <= bits || asked > MOST_BITS) throw new Trouble('hostile', `work of ${asked} bits`, true)
    entry.bits = Math.max(entry.bits, asked)
  }
  throw new Trouble('hostile', 'asks for work again and again', true)
}

function codeOf(entry: Entry, type: number, body: Uint8Array): number {
  if (type === STEM.refusal && body.length === 2) return body[0]! * 256 + body[1]!
  try {
    if (type !== STEM_ANSWER.taken) throw new Error()
    const { code, bits } = decode(taken, body)
    if (bits > MOST_BITS) throw new Error()
    entry.bits = bits
    return code
  } catch {
    throw new Trouble('hostile', 'an answer to a cell', true)
  }
}

async function stampOf(cell: Uint8Array, bits: number): Promise<Uint8Array> {
  if (bits === 0) return new Uint8Array(8)
  if (bits > PAGE_BITS) throw new Trouble('work', `${bits} bits`, true)
  const statement = digest('cell', cell)
  for (let start = 0; ; start += SLICE) {
    const stamp = work_grind(statement, bits, start, SLICE)
    if (stamp) return stamp
    await sleep(0)
  }
}
