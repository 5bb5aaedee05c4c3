/** Entries of an owner beside claims: one stamp, one signature, and whoever takes it brings it into a block. */
import { bytesEq } from '../../base/bytes.ts'
import { MINUTE_MS, withTimeout } from '../../base/time.ts'
import { entryId, signEntry, stampKey, writeBody } from '../../registry/index.ts'
import { encode } from '../../wire/index.ts'
import { CODE, ENTRY, query, type BodyOf } from '../../wire/names/index.ts'
import type { Ground } from '../types.ts'
import type { Want } from '../stamps/pace.ts'
import { asOwner } from './keys.ts'
import { heldBack, type KeptName } from './record.ts'

type Owned = typeof ENTRY.alive | typeof ENTRY.certificate

const RECEIVERS = 3
const ANSWER_MS = 30_000
/** Past this the block is too old, and a device that has been busy is asked again later. */
const WORK_MS = 20 * MINUTE_MS
/** A name must not end because its network has become small. */
const ALSO_NEAR = { orNear: true }
const NO_STAMP = { height: 0, number: 0 }

export interface Making<T extends Owned> {
  type: T
  body: Omit<BodyOf<T>, 'stamp' | 'block'>
  want(): Want
  signal: AbortSignal
  /** Right before the first byte leaves: what it spends has to be on the disk. */
  leaving(): Promise<boolean>
  /** After that it reached nobody. */
  stayed(): void
}

/** True once a relay has taken it. Only a lookup shows that it had an effect. */
export async function submit<T extends Owned>(
  name: KeptName, master: Uint8Array, { type, body, want, signal, leaving, stayed }: Making<T>, { chain, road, work }: Ground,
): Promise<boolean> {
  // No work for nothing.
  if (!(await chain.prove()) || !(await road.receivers(ALSO_NEAR)).length) return false
  const { height, id: block } = chain.trust.pin
  const bodyWith = (stamp: typeof NO_STAMP): Uint8Array => writeBody(type, { ...body, block, stamp } as unknown as BodyOf<T>)
  const stamp = await within(WORK_MS, signal, (signal) =>
    work.mine({ key: stampKey(type, bodyWith(NO_STAMP)), height, block, work: chain.works.entry }, { signal, want }))
  const frame = asOwner(master, name, (owner) => signEntry(chain.trust.chain, type, bodyWith(stamp), owner))
  const receivers = await road.receivers(ALSO_NEAR)
  // Nobody reads that it left while there is nobody to give it to.
  if (!receivers.length || !(await leaving())) return false
  const thing = encode(query, { kind: 'Submit', entry: frame })
  const id = entryId(frame)
  let isOut = false
  for (const to of receivers.slice(0, RECEIVERS)) {
    try {
      const { receipt } = await road.push(thing, { to, ...ALSO_NEAR, ...heldBack() })
      isOut = true
      const answer = await withTimeout(receipt, ANSWER_MS)
      if (bytesEq(answer, id)) return true
      // The same answer from everybody: a lease too young, an hour that is not over.
      if (answer.length === 2 && answer[1] === CODE.policy) return false
    } catch {
      // The next one may be there.
    }
  }
  if (!isOut) stayed()
  return false
}

async function within<T>(ms: number, signal: AbortSignal, run: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const ending = new AbortController()
  const end = (): void => ending.abort()
  const timer = setTimeout(end, ms)
  signal.addEventListener('abort', end)
  try {
    return await run(ending.signal)
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', end)
  }
}
