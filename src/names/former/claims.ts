/**
 * A new name in two entries. The first hides it; only once that stands in the registry is the name looked up, and then revealed: who
 * sees the question and claims it too comes later, and loses. Whose it is shows the next day.
 */
import { bytesEq, hex, unhex } from '../../base/bytes.ts'
import { messageOf } from '../../base/errors.ts'
import { now } from '../../base/time.ts'
import { randomBytes } from '../../core/index.ts'
import { mapKey, originTag, releaseAt, sealHint, sealOrigin, T0, zoneNumber, type Proven } from '../../registry/index.ts'
import type { Claiming, Disk } from '../own/claiming.ts'
import { ownerOf, take } from '../own/held.ts'
import { asOwner, nextOwner } from '../own/keys.ts'
import { blindOf, readMaster, seconds, type KeptClaim } from '../own/record.ts'
import { namesRecord } from '../record.ts'
import type { OwnName } from '../types.ts'
import type { Progress, Workers } from '../stamps/miner.ts'
import type { FirstChain } from './chain.ts'
import { SHORT_HOLD, type Outbox } from './outbox.ts'
import { changeFirst, changeFirstOwn, findFirst, firstNames, type FirstName, type Seeking } from './record.ts'
import { anchorOf, ticketWork } from './rules/chain.ts'
import { hidden, signed } from './rules/entries.ts'
import { TYPE } from './rules/layouts.ts'
import { contextOf, PURPOSE } from './rules/notes.ts'
import type { Vouchers } from './vouchers/spending.ts'

/**
 * Takes a name through its claim: pay for a hidden commit, wait until a relay took it, reveal the
 * name, then read from a later pinned block who owns it. Each call of `step` does the work of the
 * phase stored in the name's `seeking`, so a claim goes on after the page was closed. Entries
 * leave through the outbox, whose jobs tell whether a relay took them, and vouchers are spent and
 * refunded through `Vouchers`. A claim ends as owned or lost, or begins again with a new secret.
 * What goes wrong on the way is shown as what the claim waits for, and tried again.
 */
const DAY = 86_400
const HOUR = 3600
/** A block, and clocks that differ. */
const SETTLE_S = 120
/** A reveal that nobody takes: its commit may have been lost. */
const RECOMMIT_S = 300
/**
 * Up to the third miss in a row a claim starts again at once; from the fourth on it waits until
 * the pin has moved.
 */
const MOST_REMAKES = 3
/** After the last moment for a reveal, until a block shows whose the name is. */
const SEEN_S = HOUR
/**
 * Counted from `until`, so two hours after SEEN_S. Past it the person sees `notSettled`, but the
 * claim is neither ended nor changed.
 */
const LATE_S = 3 * HOUR
/** After midnight, until the day's first block is known everywhere. */
const SPREAD_S = 600
const RESEND_S = HOUR
/**
 * A commit that no relay took for half an hour is shown as `netBusy`; its job stays in the outbox.
 */
const BUSY_S = 1800
const LOOK_MS = 15_000
const SPEND_AGAIN_S = 300
/**
 * Stands in the hidden name when work pays. Commit and reveal both have to use it, or the reveal
 * would not match what was hidden.
 */
const NO_REFUND = new Uint8Array(32)

/** The longest that a relay keeps an entry to itself, so that nobody sees when it was written. */
const holdOf = ({ isHeld }: Pick<Seeking, 'isHeld'>): number => (isHeld ? SHORT_HOLD.b : 0)

/**
 * `sigma` is what hides the name in the commit and is given away in the reveal, so it must be
 * stored before the commit leaves. It also tells one attempt from the next.
 */
export const newSeeking = (by: Seeking['by'], due = 0): Seeking => ({ by, sigma: hex(randomBytes(32)), phase: 'commit', due })

/**
 * Kept in memory only: when to look again, and what to show. Losing it costs at most the work in
 * progress, since the phase is stored with the name.
 */
interface Course {
  lookAt: number
  progress: Progress
  waits?: string | undefined
  stop?: AbortController
}

/**
 * Phases go commit, sent, check, revealed, pending; a voucher's claim passes through `proving`
 * before `sent`. `#miss` leads back to commit from sent or pending, while `#lose` ends the claim
 * for good.
 */
export class Claims implements Pick<Claiming, keyof Claiming> {
  readonly #chain: FirstChain
  readonly #work: Workers
  readonly #outbox: Outbox
  readonly #vouchers: Vouchers
  readonly #disk: Pick<Disk, 'saveAhead'>
  readonly #courses = new Map<string, Course>()
  readonly #moved: () => void
  /** The work for a name is only begun at the press: it counts for one key and week. */
  readonly prepared = undefined

  constructor(house: { chain: FirstChain; work: Workers; outbox: Outbox; vouchers: Vouchers; disk: Pick<Disk, 'saveAhead'>; moved: () => void }) {
    this.#chain = house.chain
    this.#work = house.work
    this.#outbox = house.outbox
    this.#vouchers = house.vouchers
    this.#disk = house.disk
    this.#moved = house.moved
  }
  prepare(): void {}
  unprepare(): void {}

  *due(): Iterable<string> {
    for (const { ref, claim } of firstNames()) if (claim && now() >= (this.#courses.get(ref)?.lookAt ?? 0)) yield ref
  }
  /** Something came of an entry. */
  soon(): void {
    // Zero makes every claim due at the next pass instead of up to 15 seconds later. A claim's own
    // `due` still holds it back.
    for (const course of this.#courses.values()) course.lookAt = 0
  }

  #course(ref: string): Course {
    let course = this.#courses.get(ref)
    if (!course) this.#courses.set(ref, course = { lookAt: 0, progress: { pct: 0 } })
    return course
  }

  async step(ref: string): Promise<void> {
    const course = this.#course(ref)
    // Set before the work begins, so a step that throws is also tried again only after LOOK_MS.
    course.lookAt = now() + LOOK_MS
    const name = findFirst(ref)
    const master = readMaster()
    if (!name?.claim || typeof master === 'string') return
    if (!name.seeking) {
      // The kind of payment is settled here once: a claim that carries an `ack` is paid by
      // voucher, any other by work. `#miss` keeps that choice.
      changeFirst(ref, (name) => void (name.seeking = newSeeking(name.claim!.ack?.length ? 'voucher' : 'work')))
      course.lookAt = 0
      return
    }
    const { seeking } = name
    // Comes before `waits` is cleared, so the reason for a pause stays visible while it lasts.
    if (seconds() < seeking.due) return
    delete course.waits
    try {
      switch (seeking.phase) {
        case 'commit': await this.#commit(name, seeking, master, course); break
        // Closed while it was being proven: nothing had left.
        case 'proving': this.#change(ref, { phase: 'commit' }); break
        case 'sent': await this.#sent(name, seeking); break
        case 'check': await this.#check(name, seeking, master); break
        case 'revealed': await this.#revealed(name, seeking); break
        case 'pending': await this.#pending(name, seeking, master)
      }
    } catch (error) {
      // Nothing is thrown on: the phase stands as the failing method left it, and the message is
      // shown until the next try.
      course.waits = messageOf(error)
    }
    this.#moved()
  }

  #change(ref: string, change: Partial<Seeking>): void {
    // Does nothing once `seeking` is gone, so a late callback cannot bring back a claim that has
    // ended.
    changeFirst(ref, ({ seeking }) => void (seeking && Object.assign(seeking, change)))
  }

  // ── The first entry ────────────────────────────────────────────────────────────────────────────────────────────

  async #commit(name: FirstName, seeking: Seeking, master: Uint8Array, course: Course): Promise<void> {
    const { ref } = name
    if (seeking.pinWait) {
      // The same pin would most likely give the same miss, so nothing is mined or spent until it
      // has moved on.
      if (seeking.pinWait === hex(this.#chain.pin.id)) return this.#outbox.nudge()
      changeFirst(ref, ({ seeking }) => void delete seeking!.pinWait)
    }
    await this.#chain.ensure()
    // Held for the whole method: mining may outlast a move of the chain's pin, and the week and
    // anchor stored below must be those the ticket was made for, as `#fits` compares them later.
    const { pin } = this.#chain
    const { chain } = pin.block
    if (seeking.by === 'voucher') return this.#commitVoucher(name, seeking, master)
    const rules = await this.#chain.readRules()
    const stop = course.stop = new AbortController()
    const anchor = anchorOf(pin)
    const ticket = await this.#work.mine({ key: ownerOf(master, name), height: pin.block.week, block: anchor, work: ticketWork(pin, rules) }, {
      signal: stop.signal, want: () => 'tap',
      told: (progress) => {
        course.progress = progress
        this.#moved()
      },
    })
    // While the work ran, the claim may have been forgotten or begun anew with another `sigma`.
    // Its ticket is dropped then, before anything is signed.
    if (findFirst(ref)?.seeking?.sigma !== seeking.sigma) return
    const k = hidden({ ...blindOf(name), sigma: unhex(seeking.sigma), refund: NO_REFUND })
    const entry = asOwner(master, name, (owner) => signed(chain, TYPE.commit, { name: k, paid: { kind: 'Work', ticket } }, owner))
    const isHeld = namesRecord().flow === true
    const isKept = await this.#outbox.add({ kind: 'commit', ref, entry, ...(isHeld && { hold: SHORT_HOLD }) }, (commit) => {
      this.#change(ref, { phase: 'sent', commit, sentAt: seconds(), ...(isHeld && { isHeld }), week: pin.block.week, anchor: hex(anchor) })
      changeFirst(ref, ({ claim }) => void Object.assign(claim!, { step: 'sent', sentAt: seconds() }))
    })
    if (!isKept) this.#undo(ref, 'save')
  }

  /** The disk took nothing, so nothing left. */
  #undo(ref: string, why: string): never {
    this.#change(ref, { phase: 'commit' })
    changeFirst(ref, ({ claim }) => void (claim && delete claim.sentAt))
    throw new Error(why)
  }

  async #commitVoucher(name: FirstName, seeking: Seeking, master: Uint8Array): Promise<void> {
    const { ref } = name
    // A refund note left from an earlier attempt is used again, so repeated tries do not pile up
    // notes.
    const refund = seeking.refund ?? hex((await this.#vouchers.notes.fresh('refund')).commitment)
    // The refund is part of the hidden name, so it is stored and saved to disk before the voucher
    // is spent. Otherwise a page closed in between could neither reveal the name nor know its
    // refund.
    this.#change(ref, { refund, phase: 'proving' })
    if (!(await this.#disk.saveAhead())) return this.#undo(ref, 'save')
    const k = hidden({ ...blindOf(name), sigma: unhex(seeking.sigma), refund: unhex(refund) })
    const { chain } = this.#chain.pin.block
    const spent = await this.#vouchers.spend({
      purpose: PURPOSE.claim, context: contextOf(PURPOSE.claim, k, ownerOf(master, name)), ref,
      build: (spend, proof) => asOwner(master, name, (owner) => signed(chain, TYPE.commit, { name: k, paid: { kind: 'Note', spend } }, owner, proof)),
      // Records the commit's job with the claim, from where `#sent` follows it.
      besides: (commit) => {
        this.#change(ref, { phase: 'sent', commit, sentAt: seconds() })
        changeFirst(ref, ({ claim }) => void Object.assign(claim!, { step: 'sent', sentAt: seconds() }))
      },
    })
    if ('ok' in spent) return
    // Back to the first phase, but not before five minutes have passed. For `none`, `kMin` and
    // `unsupported` waiting would not help, so the claim ends there.
    this.#change(ref, { phase: 'commit', due: seconds() + SPEND_AGAIN_S })
    changeFirst(ref, ({ claim }) => void (claim && delete claim.sentAt))
    if (['none', 'kMin', 'unsupported'].includes(spent.err)) this.#lose(ref, 'unsupported')
    else throw new Error(spent.err === 'offline' ? 'offline' : 'netBusy')
  }

  async #sent({ ref }: FirstName, seeking: Seeking): Promise<void> {
    const { commit, sentAt = 0 } = seeking
    const job = this.#outbox.find(commit)
    if (job?.tookAt) {
      // Counted from when the relay took the commit, plus the time it may hold it. Without a hold,
      // one taken at 1000 is checked from 1120 on. A commit that was taken also sets the count of
      // misses back to zero.
      this.#change(ref, { phase: 'check', tookAt: job.tookAt, due: job.tookAt + holdOf(seeking) + SETTLE_S, remakes: 0 })
      return void changeFirst(ref, ({ claim }) => void (claim!.step = 'confirming'))
    }
    if (job && seeking.by === 'work') {
      const fits = await this.#fits(seeking)
      // An outdated job is given up only if its ticket no longer counts; one that died without
      // being judged is sent again while the ticket does, which saves doing the work twice.
      if (job.stale && !fits) this.#outbox.kill(job.id)
      else if (job.dead && job.dead !== 'judged' && fits) return this.#outbox.revive(job.id)
    }
    // Looked up afresh, because the job may just have been killed above.
    if (!job || this.#outbox.find(commit)?.dead) return this.#dead(ref, seeking)
    if (seconds() - sentAt > BUSY_S) throw new Error('netBusy')
  }

  /** Work done for one week is taken for some days of the next. */
  async #fits({ week = 0, anchor }: Seeking): Promise<boolean> {
    const { pin } = this.#chain
    const { ticketGood } = await this.#chain.readRules()
    // Within the same week the anchor has to agree too: a ticket made on another one does not
    // count.
    if (week === pin.block.week) return anchor === hex(anchorOf(pin))
    // With the pin in week 10 and a `ticketGood` of 86,400, a ticket of week 9 counts until T0 +
    // 6,048,000 + 86,400. Older ones, or ones from a later week, never fit.
    return week + 1 === pin.block.week && seconds() < T0 + pin.block.week * 7 * DAY + ticketGood
  }

  /** No relay has it. A voucher that paid for it may have gone all the same: the registry's lists will say. */
  #dead(ref: string, seeking: Seeking): void {
    const state = seeking.by === 'voucher' ? this.#vouchers.notes.stateOf(seeking.commit) : undefined
    // Still undecided: starting again now could pay twice for one name, so the claim stays in
    // `sent` and asks again.
    if (state === 'spending') throw new Error('netBusy')
    if (state === 'spent') return this.#lose(ref, 'missed')
    this.#miss(ref)
  }

  // ── The second one ─────────────────────────────────────────────────────────────────────────────────────────────

  async #check(name: FirstName, seeking: Seeking, master: Uint8Array): Promise<void> {
    const { ref } = name
    const { tookAt = 0 } = seeking
    // Nobody's answer is needed: a reveal that loses costs nothing.
    const proven = await this.#chain.look(blindOf(name)).catch(() => undefined)
    // Only a claim paid by work stops here. One paid by voucher is revealed all the same, and if
    // it then loses as `taken`, `#lose` keeps its refund note.
    if (seeking.by === 'work' && proven && this.#isAnothers(proven, name, master, tookAt)) return this.#lose(ref, 'taken')
    const { index, tier, recordKey } = blindOf(name)
    const owner = ownerOf(master, name)
    const refund = seeking.refund ? unhex(seeking.refund) : NO_REFUND
    // The last moment for the reveal. Without a hold, a commit taken at 1000 and a `reveal` of
    // 3600 give 1000 + 120 + 3600 = 4720.
    const until = tookAt + holdOf(seeking) + SETTLE_S + (await this.#chain.readRules()).reveal
    const [key, generation] = name.owner ?? [name.key, 0]
    // `sigma`, `refund`, index and tier must be the very ones that the commit was hidden with; the
    // job's id in `commit` names that commit.
    const entry = asOwner(master, name, (signer) => signed(this.#chain.pin.block.chain, TYPE.reveal, {
      commit: unhex(seeking.commit!), index, tier, sigma: unhex(seeking.sigma), refund, next: nextOwner(master, name),
      origin: sealOrigin(recordKey, index, originTag(master, index)),
      hint: sealHint(master, mapKey(index, tier), owner, { zone: zoneNumber(name.zone)!, label: name.label, index: key, generation }),
    }, signer))
    const isKept = await this.#outbox.add({ kind: 'reveal', ref, entry, until, ...(seeking.isHeld && { hold: SHORT_HOLD }) }, (reveal) => {
      this.#change(ref, { phase: 'revealed', reveal, revealAt: seconds(), until })
    })
    if (!isKept) {
      // Back to `check`, so that the next step builds the reveal again.
      this.#change(ref, { phase: 'check' })
      throw new Error('save')
    }
  }

  #isAnothers({ state, head }: Proven, name: FirstName, master: Uint8Array, since: number): boolean {
    if (!state || bytesEq(state.ownerKeyHash, ownerOf(master, name))) return false
    // A lease that ran out does not count against the claim. With the commit taken at 1000 and the
    // block at 900, a name released at 950 is free, and one released at 1100 is still another's.
    return releaseAt(state.leaseUntil) > Math.max(since, head.block.slot)
  }

  async #revealed({ ref }: FirstName, { reveal, commit, until = 0, revealAt = 0, againAt = revealAt }: Seeking): Promise<void> {
    // Too late for another one. Only the registry knows whether this one came: the answer may have been lost.
    if (this.#outbox.find(reveal)?.tookAt || seconds() > until) return this.#change(ref, { phase: 'pending' })
    // `againAt` starts as the time of the reveal, so the commit goes out again after five minutes
    // without an answer, and every five minutes from then on.
    if (seconds() - againAt <= RECOMMIT_S) return
    this.#change(ref, { againAt: seconds() })
    await this.#outbox.again(commit)
  }

  // ── Whose it is ────────────────────────────────────────────────────────────────────────────────────────────────

  async #pending(name: FirstName, seeking: Seeking, master: Uint8Array): Promise<void> {
    const { ref } = name
    const { pin } = this.#chain
    const seenFrom = seeking.until! + SEEN_S
    // An older block could not show the outcome yet. With `until` at 4720, the pin has to be from
    // 8320 or later, and `notSettled` shows after 15,520.
    if (pin.block.slot < seenFrom) {
      const midnight = Math.floor(seconds() / DAY) * DAY
      // Today's block should be known by now and would settle the claim, yet the pin is still from
      // before midnight.
      if (midnight >= seenFrom && seconds() >= midnight + SPREAD_S && pin.block.slot < midnight) this.#outbox.nudge()
      await this.#resend(ref, seeking)
      if (seconds() > seeking.until! + LATE_S) throw new Error('notSettled')
      return
    }
    // One pinned block gives one answer, so it is asked once for each pin.
    if (seeking.checkedAt === hex(pin.id)) return
    const proven = await this.#chain.look(blindOf(name))
    // Read from the chain again, since `look` may have moved the pin. A lookup that throws leaves
    // this unset and is repeated.
    this.#change(ref, { checkedAt: hex(this.#chain.pin.id) })
    const { state, head: { block: { slot } } } = proven
    // Tested before the owner: a name without a state, or with a lease that has run out, is
    // nobody's, and the claim begins again.
    if (!state || releaseAt(state.leaseUntil) <= slot) return this.#miss(ref)
    if (!bytesEq(state.ownerKeyHash, ownerOf(master, name))) return this.#lose(ref, 'taken')
    changeFirst(ref, (name) => {
      // The name was won, so the note for a refund is no longer needed.
      if (name.seeking?.refund) this.#vouchers.notes.drop(name.seeking.refund)
      take(name, state, slot)
      delete name.seeking
    })
    this.#courses.delete(ref)
    await this.#disk.saveAhead()
  }

  /** A relay may have lost what it signed for. What was judged at once needs that once; what it only held, every hour. */
  async #resend(ref: string, { resendAt, revealAgainAt, commit, reveal, isHeld }: Seeking): Promise<void> {
    const at = seconds()
    // The first pass only sets the time. Without a hold, a pass at 5000 leads to the commit at
    // 8600 and the reveal at 8720. Both are then 0, which means done, unlike `undefined`, which
    // means not yet planned.
    if (resendAt === undefined) return this.#change(ref, { resendAt: at + RESEND_S })
    if (resendAt && at >= resendAt) {
      this.#change(ref, { resendAt: isHeld ? at + RESEND_S : 0, revealAgainAt: at + holdOf({ isHeld }) + SETTLE_S })
      // The commit goes first and the reveal follows in a later pass, because a reveal counts for
      // nothing before its commit stands.
      await this.#outbox.again(commit)
    } else if (revealAgainAt && at >= revealAgainAt) {
      this.#change(ref, { revealAgainAt: 0 })
      await this.#outbox.again(reveal)
    }
  }

  // ── Ends ───────────────────────────────────────────────────────────────────────────────────────────────────────

  /** It is claimed once more, by another key: a key's work counts once a week. */
  #miss(ref: string): void {
    const { seeking } = findFirst(ref)!
    const remakes = (seeking!.remakes ?? 0) + 1
    // Ends the claim only once the rules are known; before that `canSpend` is not relied on.
    if (seeking!.by === 'voucher' && this.#chain.rules && !this.#vouchers.canSpend) return this.#lose(ref, 'missed')
    changeFirstOwn((own) => {
      const name = own.names.find((name) => name.ref === ref) as FirstName
      // `own.next` is raised in the same change that gives the key to the name, so no two names
      // get the same one.
      if (seeking!.by === 'work' && !name.owner) name.key = own.next++
      // A new `sigma` makes this another attempt, and work still running for the old one is
      // dropped. The refund note goes along.
      name.seeking = {
        ...newSeeking(seeking!.by), remakes, missed: true, ...(seeking!.refund && { refund: seeking!.refund }),
        ...(remakes > MOST_REMAKES && { pinWait: hex(this.#chain.pin.id) }),
      }
      // `sentAt` is left out because nothing of this attempt has been sent, while `ack` stays
      // because it tells that a voucher pays.
      name.claim = { at: 0, dead: 0, step: name.claim!.step, ...(name.claim!.ack && { ack: name.claim!.ack }) }
    })
    this.#courses.delete(ref)
  }

  #lose(ref: string, why: string): void {
    changeFirst(ref, (name) => {
      // A name lost as `taken` may still bring its voucher back through this note, so it is kept.
      // For other reasons it is dropped.
      if (name.seeking?.refund && why !== 'taken') this.#vouchers.notes.drop(name.seeking.refund)
      delete name.claim
      delete name.seeking
      name.lost = why
    })
    this.#courses.delete(ref)
  }

  shown(ref: string, { step, sentAt }: KeptClaim): NonNullable<OwnName['claim']> {
    // An earlier miss is only shown while no error of the last step is there, and only during the
    // work.
    const { progress: { pct, usualS, waits: rests }, waits = findFirst(ref)?.seeking?.missed && step === 'work' ? 'missed' : undefined } = this.#course(ref)
    // What the work itself reports comes before the reason of the claim.
    const why = rests ?? waits
    return {
      step, pct: step === 'work' ? pct : 100, ...(usualS ? { usualS } : {}), ...(step === 'confirming' && sentAt ? { since: sentAt } : {}),
      ...(why ? { waits: why } : {}),
    }
  }

  forget(ref: string): void {
    this.#courses.get(ref)?.stop?.abort()
    this.#courses.delete(ref)
    // An entry that a relay took cannot be called back, so only the others are killed.
    for (const { id, tookAt } of this.#outbox.of(ref)) if (!tookAt) this.#outbox.kill(id)
    const refund = findFirst(ref)?.seeking?.refund
    if (refund) this.#vouchers.notes.drop(refund)
  }
  end(): void {
    // Stops the work but leaves the stored claims alone, so they go on when the page is opened
    // again.
    for (const { stop } of this.#courses.values()) stop?.abort()
    this.#courses.clear()
  }
}
