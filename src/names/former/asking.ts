/** Open questions of the first registry. Its answers have kinds of their own, and long ones come in parts. */
import { bytesEq, gConcat, hex } from '../../base/bytes.ts'
import { digest } from '../../registry/index.ts'
import { CODE, OPEN } from '../../wire/names/index.ts'
import type { Entry } from '../road/entry.ts'
import { Trouble } from '../road/index.ts'
import { ask, ASK, longAnswer, MOST_PARTS, PART, partAnswer, partQuestion, TOLD, whole } from './rules/layouts.ts'

/** By one entry: parts of an answer are nobody else's. */
export async function question(entry: Entry, kind: number, body: Uint8Array, told: number): Promise<Uint8Array> {
  const answer = await entry.ask('Names', kind, body)
  if (answer.type === OPEN.refusal) throw refused(answer.body)
  if (answer.type === told) return answer.body.slice()
  if (answer.type !== TOLD.long) throw new Trouble('hostile', 'another answer', true)
  return inParts(entry, answer.body.slice())
}

async function inParts(entry: Entry, first: Uint8Array): Promise<Uint8Array> {
  const { id, parts } = held(() => whole(longAnswer, first, 'long'))
  if (parts < 2 || parts > MOST_PARTS) throw new Trouble('bad', 'parts')
  const all: Uint8Array[] = []
  for (let at = 0; at < parts; at++) {
    const body = await question(entry, ASK.part, ask(partQuestion, { id, at }), TOLD.part)
    const one = held(() => whole(partAnswer, body, 'long'))
    const isLast = at === parts - 1
    const isWhole = isLast ? one.part.length > 0 : one.part.length === PART
    if (!bytesEq(one.id, id) || one.at !== at || one.parts !== parts || !isWhole) throw new Trouble('hostile', 'part', true)
    all.push(one.part)
  }
  const joined = gConcat(...all)
  if (hex(longId(joined)) !== hex(id)) throw new Trouble('hostile', 'parts of something else', true)
  return joined
}

export const longId = (bytes: Uint8Array): Uint8Array => digest('first/long', bytes).slice(0, 16)

function refused(body: Uint8Array): Trouble {
  const code = body.length === 2 ? body[0]! * 256 + body[1]! : 0
  if (code === CODE.unsupported) return new Trouble('unsupported', 'names', true)
  return new Trouble(code === CODE.busy ? 'busy' : code === CODE.stale ? 'stale' : 'bad')
}

/** What does not hold of an entry's own words is its fault. */
export function held<T>(read: () => T): T {
  try {
    return read()
  } catch (error) {
    throw error instanceof Trouble ? error : new Trouble('hostile', error instanceof Error ? error.message : '', true)
  }
}
