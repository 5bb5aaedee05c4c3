/** One claim in the making: sealed over a fresh block, with its work under way. Nothing of it is saved or sent before it is finished. */
import { randomBytes, ZONE_NICK } from '../../core/index.ts'
import { world } from '../../net/index.ts'
import {
  drawHolders, mapKey, originTag, sealClaim, sealHint, sealOrigin, type SealedClaim, type Stamp, type Trust,
} from '../../registry/index.ts'
import type { Ground } from '../types.ts'
import type { Progress } from '../work/miner.ts'
import type { Want } from '../work/pace.ts'
import { asWriter, keyOfOwner, nextOwner } from './keys.ts'
import { sealProfile } from './profile.ts'
import { blindOf, seconds, type KeptName } from './record.ts'

/** Names of six letters and more are paid by work alone. */
export const FREE = 5
const DAY = 86_400
/** The longest that a certificate may last, less a day for clocks that differ. */
export const CERTIFICATE_S = 89 * DAY

export interface Finished {
  id: Uint8Array
  bytes: Uint8Array
  /** Unix seconds: of the block that its stamp stands over. */
  over: number
}

export interface Making {
  readonly name: KeptName
  readonly at: number
  readonly done: Promise<Finished>
  progress: Progress
  /** A press makes urgent what began as a guess. */
  want: Want
  stop(): void
}

function seal(name: KeptName, master: Uint8Array, trust: Trust, address: string, owner: ReturnType<typeof keyOfOwner>): SealedClaim {
  const { index, recordKey } = blindOf(name)
  const writer = asWriter(master, name, ({ hash }) => hash)
  return sealClaim({
    index, tier: FREE, sigma: randomBytes(32), nextKeyHash: nextOwner(master, name),
    origin: sealOrigin(recordKey, index, originTag(master, index)),
    hint: sealHint(master, mapKey(index, FREE), owner.hash, { zone: ZONE_NICK, label: name.label, index: name.key, generation: 0 }),
    certificate: { notAfter: seconds() + CERTIFICATE_S, renewKeyHash: new Uint8Array(32), lanes: [writer] },
    owner, record: sealProfile(master, name, 1, seconds(), address),
  }, trust, drawHolders(trust.rows, world.random))
}

/** The pin has to be fresh: receivers refuse a stamp over an older block. */
export function make(name: KeptName, master: Uint8Array, address: string, want: Want, { chain, work }: Ground, moved: () => void): Making {
  const { trust } = chain
  const owner = keyOfOwner(master, name)
  const sealed = seal(name, master, trust, address, owner)
  const { height, id: block, time: over } = trust.pin
  const stopping = new AbortController()
  const finish = (stamp: Stamp): Finished => ({ id: sealed.id, bytes: sealed.finish(trust.chain, stamp), over })
  const course = { want, progress: { pct: 0 } as Progress }
  const done = work.mine({ key: sealed.stampKey, height, block, work: chain.works.claim }, {
    signal: stopping.signal,
    want: () => course.want,
    told(progress) {
      course.progress = progress
      moved()
    },
  }).then(finish).finally(() => owner.seed.fill(0))
  // Whoever waits hears of it.
  done.catch(() => {})
  return Object.assign(course, { name, at: seconds(), done, stop: () => stopping.abort() })
}
