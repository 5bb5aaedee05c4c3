/**
 * Entries on their way to the registry. Each lies in the account's record before its first byte leaves, and the same bytes go again
 * until a relay signs that it has them. That it has an effect, only a proven lookup shows.
 */
import { bytesEq, hex, unhex } from '../../base/bytes.ts'
import { messageOf } from '../../base/errors.ts'
import { now } from '../../base/time.ts'
import { ed25519Verify } from '../../core/index.ts'
import { shuffled } from '../../net/index.ts'
import { digest, entryId, NO_HOLD, rowId, SHORT_HOLD, T0, type Hold } from '../../registry/index.ts'
import { decode, encode } from '../../wire/index.ts'
import { CODE, decodeWhole, n16, query, receipt } from '../../wire/names/index.ts'
import type { Disk } from '../own/claiming.ts'
import { seconds } from '../own/record.ts'
import { keepField, namesRecord } from '../record.ts'
import { Trouble } from '../road/index.ts'
import type { FirstChain } from './chain.ts'

type Hex = string

export type JobKind = 'commit' | 'reveal' | 'renew' | 'rotate' | 'transfer' | 'spend' | 'conversion'

/** Holds of a relay before it passes something on: until the next full hour, or not at all although others do. */
export const HOUR_HOLD: Hold = { kind: 2, a: 0, b: 0 }
export const SPEND_HOLD: Hold = { kind: 5, a: 0, b: 0 }
export { NO_HOLD, SHORT_HOLD }

/** Times in Unix seconds. */
export interface Job {
  id: Hex
  kind: JobKind
  /** The name that it is for. */
  ref?: string
  entry: Hex
  hold: readonly [kind: number, a: number, b: number]
  at: number
  tries: number
  next: number
  /** After this it is of no use. */
  until?: number
  serial?: number
  /** When a relay signed that it has it. */
  tookAt?: number
  /** No more sends. `judged`: a relay looked at it and said no. */
  dead?: 'tired' | 'late' | 'judged'
  /** Relays found the pin or its work behind them. */
  stale?: number
}
export interface Wanted {
  kind: JobKind
  ref?: string | undefined
  entry: Uint8Array
  hold?: Hold
  until?: number
  serial?: number
}

const MOST_TRIES = 8
const KEEP_S = 7 * 86_400
const AGAIN_S = 60
const MOST_WAIT_S = 600
const NUDGE_S = 600

const isJobs = (stored: unknown): stored is Job[] => Array.isArray(stored)
const jobs = (): readonly Job[] => {
  const { nsQueue } = namesRecord()
  return isJobs(nsQueue) ? nsQueue : []
}
const change = (id: Hex, edit: (job: Job) => void): void => {
  const job = jobs().find((one) => one.id === id)
  if (!job) return
  edit(job)
  keepField('nsQueue', [...jobs()])
}

export class Outbox {
  readonly #chain: FirstChain
  readonly #disk: Pick<Disk, 'saveAhead'>
  #nudgedAt = -Infinity
  /** Whoever waits for an entry looks at once. */
  heard: () => void = () => {}

  constructor(chain: FirstChain, disk: Pick<Disk, 'saveAhead'>) {
    this.#chain = chain
    this.#disk = disk
  }

  // ── What waits ─────────────────────────────────────────────────────────────────────────────────────────────────

  find = (id: Hex | undefined): Job | undefined => jobs().find((job) => job.id === id)
  of = (ref: string): readonly Job[] => jobs().filter((job) => job.ref === ref)

  /** `besides` changes what names the job, in the same write. False where the disk refuses: then nothing leaves, and nothing is left. */
  async add({ kind, ref, entry, hold = NO_HOLD, until, serial }: Wanted, besides: (id: Hex) => void = () => {}): Promise<boolean> {
    const id = hex(entryId(entry))
    const known = this.find(id)
    const isNew = !known
    // Whoever gave up on it and made it anew, made the same bytes.
    if (known?.dead) this.revive(id)
    if (isNew) {
      const job: Job = {
        id, kind, entry: hex(entry), hold: [hold.kind, hold.a, hold.b], at: seconds(), tries: 0, next: 0,
        ...(ref && { ref }), ...(until && { until }), ...(serial && { serial }),
      }
      if (!keepField('nsQueue', [...jobs(), job])) return false
    }
    besides(id)
    if (await this.#disk.saveAhead()) return true
    if (isNew) keepField('nsQueue', jobs().filter((job) => job.id !== id))
    return false
  }

  kill(id: Hex, why: NonNullable<Job['dead']> = 'judged'): void {
    change(id, (job) => void (job.dead = why))
  }
  /** Nobody judged it: the same bytes get a fresh series of tries. */
  revive(id: Hex): void {
    change(id, (job) => {
      if (job.dead === 'judged') return
      delete job.dead
      Object.assign(job, { tries: 0, next: 0 })
    })
  }
  /** Another network than the one that these were signed for. */
  clear(): void {
    keepField('nsQueue', undefined)
  }

  // ── On their way ───────────────────────────────────────────────────────────────────────────────────────────────

  *due(): Iterable<Hex> {
    const at = seconds()
    for (const { id, tookAt, dead, next, at: since } of jobs()) if (tookAt || dead ? at - since > KEEP_S : at >= next) yield id
  }

  async step(id: Hex): Promise<void> {
    const job = this.find(id)
    if (!job) return
    const at = seconds()
    if (job.tookAt || job.dead) return void keepField('nsQueue', jobs().filter((other) => other !== job))
    if (job.until && at > job.until) return this.kill(id, 'late')
    if (job.tries >= MOST_TRIES) return this.kill(id, 'tired')
    change(id, (job) => {
      job.tries++
      job.next = at + Math.min(MOST_WAIT_S, AGAIN_S * 2 ** Math.min(job.tries - 1, 4))
    })
    try {
      await this.#send(job, (answer) => this.#answered(id, answer))
    } catch (error) {
      this.#failed(id, error)
    }
    this.heard()
  }

  /** The same bytes once more: whoever signed for them may have dropped them since. Nobody waits for what becomes of it. */
  async again(id: Hex | undefined): Promise<void> {
    const job = this.find(id)
    if (job) await this.#send(job, () => {}).catch(() => {})
  }

  /** Nothing to hold: a relay looks at it at once. Else it is laid down, and a receipt comes when it comes. */
  async #send({ entry, hold: [kind, a, b] }: Job, told: (answer: Uint8Array) => void): Promise<void> {
    const thing = encode(query, { kind: 'Submit', entry: unhex(entry) })
    if (kind === NO_HOLD.kind) return told((await this.#chain.road.call(thing)).answer)
    const [to] = shuffled(await this.#chain.road.receivers())
    if (!to) throw new Trouble('relays', 'nobody to give it to')
    const { receipt } = await this.#chain.road.push(thing, { to, hold: { kind, a, b } })
    receipt.then(told, () => {})
  }

  #answered(id: Hex, answer: Uint8Array): void {
    if (answer.length === 2) return this.#refused(id, decode(n16, answer))
    const receipt = this.#receipt(answer)
    // Of another entry, or signed by nobody: like no answer.
    if (!receipt || hex(receipt.entry) !== id) return
    change(id, (job) => void (job.tookAt ??= receipt.at))
    this.heard()
  }

  #refused(id: Hex, code: number): void {
    if (code === CODE.stale) this.#behind(id)
    if (code === CODE.busy || code === CODE.stale) return
    const job = this.find(id)
    // Its commit is in no block yet: it is tried each minute, for as long as it is of use.
    if (job?.kind === 'reveal') return change(id, (job) => Object.assign(job, { tries: Math.min(job.tries, MOST_TRIES - 1), next: seconds() + AGAIN_S }))
    this.kill(id)
  }

  #failed(id: Hex, error: unknown): void {
    const code = error instanceof Trouble ? error.code : undefined
    // No try of its own: there is no way out.
    if (code === 'offline') change(id, (job) => Object.assign(job, { tries: Math.max(0, job.tries - 1), next: seconds() + AGAIN_S / 4 }))
    else if (code === 'stale' || code === 'relays') this.#behind(id)
    else console.info('Zelna: names: an entry waits:', messageOf(error))
  }

  #behind(id: Hex): void {
    change(id, (job) => void (job.stale = (job.stale ?? 0) + 1))
    this.nudge()
  }

  /** A later pin, if there is one. Not more often than every ten minutes, whoever asks. */
  nudge(): void {
    if (now() / 1000 - this.#nudgedAt < NUDGE_S) return
    this.#nudgedAt = now() / 1000
    this.#chain.ensure('day').then(() => this.heard(), () => {})
  }

  /** What a relay signed for, if this is a receipt. */
  #receipt(answer: Uint8Array): { entry: Uint8Array; at: number } | undefined {
    try {
      const { row, claim, time, signature } = decodeWhole(receipt, answer)
      const signer = this.#chain.places.find((place) => bytesEq(rowId(place.row), row))
      const isSigned = signer && ed25519Verify(signer.row.voteKey, signature, digest('receipt', this.#chain.trust.chain, answer.subarray(0, -64)))
      return isSigned ? { entry: claim.slice(), at: T0 + time } : undefined
    } catch {
      return undefined
    }
  }
  entryOf = (answer: Uint8Array): Uint8Array | undefined => this.#receipt(answer)?.entry
}
