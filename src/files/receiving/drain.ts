/**
 * Reads one mailbox of a file at one relay. A relay marks nothing as read, so a lost answer is asked again, and another relay
 * goes on from what was taken. One that answers junk is left after a while.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { DAY_MS, now, sleep } from '../../base/time.ts'
import { resp_error } from '../../core/index.ts'
import { notePoll, pollRpcOk } from '../../messaging/index.ts'
import type { RelayEntry } from '../../net/index.ts'
import type { BoxProgress, Taken } from '../engine/fetch.ts'
import { F2_SEEN, LIST, READ } from '../engine/marks.ts'
import { ask, F2_FLY, Places } from '../relays.ts'
import { engine } from '../thread.ts'

const START: Uint8Array = new Uint8Array(18)
const PLACE = 18
/** So few pieces are read without a list. */
const SMALL_BOX = 4
const MOST_ERRORS = 3
const MOST_WASTE = 32
const LIST_PASSES = 3

/** A relay's share of reading for the day is spent; or that of one mailbox there. */
const SPENT = 'mail error 5'
const BOX_SPENT = 'mail error 6'

const today = (): number => Math.floor(now() / DAY_MS)
/** Relay, or relay and mailbox, and the day on which it is left alone. */
const shut = new Map<string, number>()
function shutToday(name: string): void {
  shut.set(name, today())
  if (shut.size > 512) shut.delete(shut.keys().next().value!)
}
/** It gives nothing more today. */
export const isSpent = (relay: RelayEntry): boolean => shut.get(relay.key) === today()
export const isShut = (relay: RelayEntry, box: string): boolean =>
  isSpent(relay) || shut.get(relay.key + box) === today()

const flying = new Places(F2_FLY)

/** What is known of a download while it runs. */
export interface Attempt {
  fid: string
  stopped(): boolean
  /** Pieces stored so far. */
  progress(have: number): void
  full: boolean
  /** A relay fell away while it was asked. */
  cut: boolean
}

/** True when the relay answered, and what it holds does not complete the mailbox. */
export async function drain(attempt: Attempt, relay: RelayEntry, b: number, box: BoxProgress): Promise<boolean> {
  const taken = new Set(box.taken)
  let errors = 0
  let waste = 0
  let closed = false
  const goesOn = (): boolean =>
    !closed && errors < MOST_ERRORS && waste <= MOST_WASTE && box.lacks > 0 && !attempt.full && !attempt.stopped()

  const question = async (mode: typeof READ | typeof LIST, after: Uint8Array): Promise<Taken | null> => {
    while (goesOn()) {
      if (!relay.anonCh.ready()) {
        errors = MOST_ERRORS
        attempt.cut = true
        break
      }
      if (!pollRpcOk(relay)) {
        await sleep(50)
        continue
      }
      notePoll(relay)
      const asked = { fid: attempt.fid, b, mode, after }
      const reply = await flying.with(async () => ask(relay, await engine.readRequest(asked, unhex(relay.key)), 'f2 get')).catch(() => null)
      // An error comes before any list: "busy" is no "does not have it".
      const refusal = reply && resp_error(reply)
      if (refusal === SPENT || refusal === BOX_SPENT) {
        shutToday(refusal === SPENT ? relay.key : relay.key + box.id)
        closed = true
        break
      }
      const answer = reply && !refusal ? await engine.takeAnswer(asked, reply) : null
      if (!answer) {
        errors++
        continue
      }
      errors = 0
      if (mode === READ) note(answer)
      return answer
    }
    return null
  }
  const note = (answer: Taken): void => {
    for (const id of answer.ids) taken.add(id)
    if (answer.full) attempt.full = true
    if (answer.fresh) attempt.progress(answer.have)
    else waste++
    box.lacks = Math.min(box.lacks, answer.lacks)
  }

  if (box.size <= SMALL_BOX && !taken.size) await readStraight()
  else await readByList()
  box.taken = [...taken]
  return !closed && errors < MOST_ERRORS && box.lacks > 0

  async function readStraight(): Promise<void> {
    for (let after = START; ;) {
      const answer = await question(READ, after)
      if (!answer?.served || !answer.more) return
      after = answer.next
    }
  }

  async function readByList(): Promise<void> {
    for (let pass = 0; pass < LIST_PASSES && goesOn(); pass++) {
      const places = await list()
      if (!places) return
      const idAt = (at: number): string => hex(places[at]!.subarray(2))
      const wanted = places.flatMap((_, at) => (taken.has(idAt(at)) ? [] : [at]))
      if (!wanted.length) return
      const before = taken.size
      let turn = 0
      await Promise.all(Array.from({ length: F2_FLY }, async () => {
        while (turn < wanted.length && goesOn()) {
          const at = wanted[turn++]!
          // It may have come along with another answer. A reading begins behind the place before the wanted one.
          if (taken.has(idAt(at))) continue
          if (!(await question(READ, at ? places[at - 1]! : START))) return
        }
      }))
      if (taken.size === before || wanted.every((at) => taken.has(idAt(at)))) return
    }
  }

  async function list(): Promise<Uint8Array[] | null> {
    const places: Uint8Array[] = []
    for (let after = START; ;) {
      const answer = await question(LIST, after)
      if (!answer) return null
      // A relay that always has more and never names anything would hold the file up for good.
      if (!answer.places.length) waste++
      for (let at = 0; at + PLACE <= answer.places.length; at += PLACE) places.push(answer.places.slice(at, at + PLACE))
      if (!answer.served || !answer.more || places.length >= F2_SEEN) return places
      after = answer.next
    }
  }
}
