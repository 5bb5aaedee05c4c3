/**
 * Other keys for a name. Each owner's key has a next one, known to the registry from the beginning, and that one signs: for fresh keys
 * of one's own, or for those of somebody who was given the name. It holds from the next full hour on, and nobody can call it back.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { randomBytes } from '../../core/index.ts'
import { mapKey, originTag, sealHint, sealOrigin, zoneNumber } from '../../registry/index.ts'
import type { NameState } from '../../wire/names/index.ts'
import { asNext } from '../own/keys.ts'
import { blindOf, readMaster, removeName, seconds } from '../own/record.ts'
import type { FirstChain } from './chain.ts'
import { SHORT_HOLD, type Job, type Outbox } from './outbox.ts'
import { afterChange, changeFirst, findFirst, firstNames, GIVEN, hashAt, type Change, type FirstName } from './record.ts'
import { signed } from './rules/entries.ts'
import { TYPE } from './rules/layouts.ts'

type Hex = string

const HOUR = 3600
const HOLD_S = 60
const SETTLE_S = 120
const MOST_TRIES = 3
const SPEND_WAIT_S = 2 * 86_400
/** Changes by another device that this one can follow. */
const MOST_CHANGES = 4
/** A given name is moved to a key of one's own by itself so often. */
const MOST_MOVES = 3

const nextHour = (time: number): number => Math.ceil(time / HOUR) * HOUR

export class Changes {
  readonly #chain: FirstChain
  readonly #outbox: Outbox

  constructor(chain: FirstChain, outbox: Outbox) {
    this.#chain = chain
    this.#outbox = outbox
  }

  *due(): Iterable<string> {
    for (const name of firstNames()) if (name.held && !name.unsure && (name.change ? this.#isDue(name) : isForeign(name))) yield name.ref
  }
  #isDue(name: FirstName): boolean {
    return name.change!.job ? !!this.#isRefused(name) : seconds() - (name.changedAt ?? 0) >= HOUR
  }

  async step(ref: string): Promise<void> {
    const name = findFirst(ref)
    const master = readMaster()
    if (!name?.held || typeof master === 'string') return
    if (!name.change) {
      // Its giver knows the key that owns it now.
      if (isForeign(name)) changeFirst(ref, (name) => Object.assign(name, { change: { at: seconds(), tries: 0 }, moved: (name.moved ?? 0) + 1 }))
      return
    }
    const { change } = name
    if (change.job) return this.#isRefused(name) ? this.#refused(ref, change) : undefined
    // It was queued, and the page closed before its name knew.
    const out = this.#outbox.of(ref).find(({ kind, at, serial, dead }) => kind === kindOf(change) && !dead && serial && at >= change.at)
    if (out) return void changeFirst(ref, ({ change }) => Object.assign(change!, { job: out.id, serial: out.serial }))
    if (seconds() - (name.changedAt ?? 0) >= HOUR) await this.#send(name, change, master)
  }

  async #send(name: FirstName, change: Change, master: Uint8Array): Promise<void> {
    const { ref, held, changes = 0 } = name
    const serial = Math.max(held!.rotation, changes) + 1
    const { index, tier, recordKey } = blindOf(name)
    const place = mapKey(index, tier)
    const [key, generation] = afterChange(name)
    const own = { owner: hashAt(master, key, generation), next: hashAt(master, key, generation + 1) }
    const { owner, next, hint } = change.to ?? { ...own, hint: undefined }
    const content = { zone: zoneNumber(name.zone)!, label: name.label, index: hint ? 0 : key, generation: hint ? 0 : generation }
    // A new owner is a new origin: that is how others notice.
    const tag = change.to ? randomBytes(16) : originTag(master, index)
    const entry = asNext(master, name, (signer) => signed(this.#chain.pin.block.chain, TYPE.rotate, {
      mapKey: place, serial, owner: unhex(owner), next: unhex(next), origin: sealOrigin(recordKey, index, tag),
      hint: sealHint(hint ? unhex(hint) : master, place, unhex(owner), content),
    }, signer))
    const isKept = await this.#outbox.add({ kind: kindOf(change), ref, entry, hold: SHORT_HOLD, serial }, (job) => {
      changeFirst(ref, (name) => {
        name.changes = serial
        Object.assign(name.change!, { job, serial })
      })
    })
    if (isKept) return
    changeFirst(ref, ({ change }) => void (change && delete change.job))
    throw new Error('readonly')
  }

  /** Nobody says so: it is not there although it should be. */
  #isRefused({ change, held }: FirstName): boolean {
    const job: Job | undefined = this.#outbox.find(change!.job)
    if (!job || (job.dead && !job.tookAt)) return true
    if (!job.tookAt) return false
    return held!.at > nextHour(job.tookAt + HOLD_S + SETTLE_S) + SETTLE_S && held!.rotation < (change!.serial ?? 0)
  }
  #refused(ref: string, { job, tries }: Change): void {
    if (job) this.#outbox.kill(job)
    changeFirst(ref, (name) => {
      if (tries + 1 >= MOST_TRIES) {
        delete name.change
        name.hasFailed = true
      } else name.change = { ...name.change!, tries: tries + 1 }
      delete name.change?.job
      delete name.change?.serial
    })
  }

  /** What a proven state says of the keys, before anybody judges whose the name is. */
  seen = (ref: string, master: Uint8Array, { ownerKeyHash, rotationSerial, rotationTime, leaseUntil }: NameState): void => {
    const name = findFirst(ref)
    if (!name) return
    const owner = hex(ownerKeyHash)
    if (name.change?.to?.owner === owner) return void removeName(ref)
    changeFirst(ref, (name) => {
      name.changedAt = rotationTime
      const [key, generation] = name.owner ?? [name.key, 0]
      const later = hashAt(master, key, generation) === owner ? undefined : laterKey(name, master, owner)
      if (later) {
        name.owner = later
        // Its writers went with the old key.
        for (const gone of ['change', 'certificate', 'profile', 'renewing', 'renewAt'] as const) delete name[gone]
      } else if (name.change?.serial && rotationSerial >= name.change.serial) delete name.change
      // Seen, or lost on its way: the lease says which.
      const voucher = this.#outbox.find(name.forever)
      if (name.forever && (!voucher || voucher.dead || seconds() - (voucher.tookAt ?? Infinity) > SPEND_WAIT_S)) delete name.forever
      if (name.renewing && leaseUntil > name.renewing.from) {
        for (const done of ['renewing', 'renewAt', 'hasFailed'] as const) delete name[done]
      }
    })
  }
}

const kindOf = ({ to }: Change): 'transfer' | 'rotate' => (to ? 'transfer' : 'rotate')
/** Still under the key that its giver named. */
const isForeign = ({ owner, moved = 0 }: FirstName): boolean => owner?.[1] === GIVEN && moved < MOST_MOVES

function laterKey(name: FirstName, master: Uint8Array, owner: Hex): readonly [number, number] | undefined {
  let [key, generation] = afterChange(name)
  for (let i = 0; i < MOST_CHANGES; i++, generation += 2) if (hashAt(master, key, generation) === owner) return [key, generation]
  return undefined
}
