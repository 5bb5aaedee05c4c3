/** The queue in which strangers write to an own name: its keys follow from the account's secret, so a restored device finds it again. */
import { world } from '../../net/index.ts'
import { LEAST_REQUEST_BITS, requestKeys, type RequestCap, type RequestKeys } from '../../registry/index.ts'
import { asHost } from './keys.ts'
import { seconds, type KeptName } from './record.ts'

const DAY = 86_400
const LIFE_S = 30 * DAY
/** Two queues of one person must not end together. */
const JITTER_S = 3 * DAY

/** `epoch`: a number that no queue of this name ever had. */
export const newQueue = (epoch: number): NonNullable<KeptName['queue']> =>
  ({ epoch, until: seconds() + LIFE_S - Math.floor(world.random() * JITTER_S) })

export const keysOf = (master: Uint8Array, name: Pick<KeptName, 'key'>, { epoch, until = 0 }: { epoch: number; until?: number }): RequestKeys =>
  asHost(master, name, epoch, (seed) => requestKeys(seed, { bits: LEAST_REQUEST_BITS, notAfter: until }))

export function wipe({ secret, drain }: RequestKeys): void {
  for (const part of [secret.agreement, secret.kem, drain.seed]) part.fill(0)
}

/** What the profile shows to whoever may ask. */
export function capOf(master: Uint8Array, name: KeptName): RequestCap | undefined {
  if (!name.queue || name.reach !== 'accept') return undefined
  const keys = keysOf(master, name, name.queue)
  wipe(keys)
  return keys.cap
}

/** One in two weeks, for some seven years. */
const MOST_EPOCHS = 192

/** Which queue of this name a profile shows. */
export function epochOf(master: Uint8Array, name: Pick<KeptName, 'key'>, cap: unknown): number | undefined {
  const { drain_pk } = (cap ?? {}) as Partial<RequestCap>
  for (let epoch = 0; drain_pk && epoch < MOST_EPOCHS; epoch++) {
    const keys = keysOf(master, name, { epoch })
    wipe(keys)
    if (keys.cap.drain_pk === drain_pk) return epoch
  }
  return undefined
}
