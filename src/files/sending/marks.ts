/**
 * What is said to the relays about a file once it was sent: keep it long, or let it go. Neither while the person is invisible;
 * an erase of an own file then waits, since it tells nothing about reading.
 */
import { hex, unhex, wipeBytes } from '../../base/bytes.ts'
import { now } from '../../base/time.ts'
import { mail2_hold_request, resp_error, resp_is_ok } from '../../core/index.ts'
import { m2Grind, m2Inv, m2Owner, mail, mailMoved, sidOf, type FileMarks } from '../../messaging/index.ts'
import { relays, type RelayEntry } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Message } from '../../state/types.ts'
import { save, saveAhead, saveSoft } from '../../vault/index.ts'
import { addRecord, f2, ofGroup, recordOf } from '../records.ts'
import { ask, fileRelays } from '../relays.ts'
import { engine } from '../thread.ts'
import type { OutRecord } from '../types.ts'
import { dropSealed } from './upload.ts'

const SURGE_MAX = 4
const TOO_LITTLE_WORK = 'mail error 4'
const invisible = (): boolean => state.selfStatus === 'invisible'

/** One mark for each mailbox, planned once: never for a file whose link went while invisible, not later either. */
export async function planMarks(record: OutRecord): Promise<'wait' | null> {
  const { m2 } = mail
  if (!record.mk && m2 && !invisible()) {
    const bits = await engine.markBits(record.fid)
    // A store that gives no answer at a start: without its marks the file would be gone before a friend is back.
    if (bits === 'wait') return 'wait'
    m2Inv()
    const owner = ofGroup(record) ? record.k : m2Owner(record.k, sidOf(record.k))
    const planned = bits === 'lost' ? [] : record.mbs.filter((box, b) => m2.h.addFile(unhex(box), owner, bits[b]!, now()))
    if (planned.length) record.hw = planned
  }
  record.mk = 1
  record.ph = 3
  record.at = now()
  saveSoft('f2')
  mailMoved.emit()
  return null
}

const recordOfBox = (mailbox: Uint8Array): OutRecord | undefined => {
  const id = hex(mailbox)
  return Object.values(f2.out).find(({ hw }) => hw?.includes(id))
}

/** For the timer that sends due marks. */
export function fileMarks(): FileMarks | undefined {
  if (!fileRelays().length || !Object.values(f2.out).some(({ hw }) => hw)) return undefined
  return {
    owns: (mailbox) => !!recordOfBox(mailbox),
    send: (mailbox, until, bits) => void sendMark(mailbox, until, bits).catch(() => mail.m2?.h.failed(mailbox, now())),
  }
}

async function sendMark(mailbox: Uint8Array, until: number, bits: number): Promise<void> {
  const { m2, invisibleSwitches } = mail
  const record = recordOfBox(mailbox)
  if (!m2 || !record) return
  const given = (): boolean => mail.m2 !== m2 || mail.invisibleSwitches !== invisibleSwitches || invisible()
  const placed = await place(record, mailbox, until, bits, () => given() || !m2.h.maySend(mailbox))
  if (given()) return
  if (placed) {
    m2.h.remove(mailbox)
    record.hw = record.hw?.filter((box) => box !== hex(mailbox))
    if (!record.hw?.length) delete record.hw
  } else {
    m2.h.failed(mailbox, now())
  }
  saveSoft('f2')
  mailMoved.emit()
}

/** Those that took pieces. Where all of them were replaced since, the others have got the file from them. */
function placesOf({ via }: OutRecord): RelayEntry[] {
  const isKeeper = ({ key }: RelayEntry): boolean => via.includes(key)
  return relays.some(isKeeper) ? fileRelays().filter(isKeeper) : fileRelays()
}

/** Ground once, and the same bytes to every relay that has pieces: each keeps its own by its own mark. */
async function place(record: OutRecord, mailbox: Uint8Array, until: number, bits: number, given: () => boolean): Promise<boolean> {
  const b = record.mbs.indexOf(hex(mailbox))
  let surge = await priceOf(record, placesOf(record), b)
  // Nobody works for a mark that could go nowhere.
  while (surge <= SURGE_MAX && placesOf(record).length) {
    const proof = await m2Grind(mailbox, until, bits + surge, given)
    const to = placesOf(record)
    if (!proof || given() || !to.length) return false
    const request = mail2_hold_request(proof)
    const answers = await Promise.all(to.map((relay) => ask(relay, request, 'f2 mark').catch(() => undefined)))
    if (answers.some((answer) => answer && resp_is_ok(answer))) return true
    if (!answers.some((answer) => answer && resp_error(answer) === TOO_LITTLE_WORK)) return false
    surge = Math.max(surge + 1, await priceOf(record, to, b))
  }
  return false
}

async function priceOf({ fid }: OutRecord, among: readonly RelayEntry[], b: number): Promise<number> {
  const prices = await Promise.all(among.map(async (relay) => {
    try {
      const request = await engine.priceRequest(fid, b, unhex(relay.key))
      return typeof request === 'string' ? 0 : await engine.priceIn(fid, b, await ask(relay, request, 'f2 list'))
    } catch {
      return 0
    }
  }))
  return Math.min(SURGE_MAX, Math.max(0, ...prices))
}

// ── Letting go ───────────────────────────────────────────────────────────────────────────────────────────────────

/** False: it waits, and the next sweep asks again. */
async function erase(record: OutRecord): Promise<boolean> {
  const wait = (): false => {
    record.er = 1
    saveSoft('f2')
    return false
  }
  const { m2 } = mail
  if (!m2 || invisible()) return wait()
  const places = await engine.erasePlaces(record.fid)
  if (places === 'lost') return true
  // A store that gives no answer is no lost key: the file would stay on the relays.
  if (places === 'wait' || invisible()) return wait()
  m2Inv()
  let room = true
  for (const { mailbox, place: secret, day } of places) {
    m2.h.remove(mailbox)
    room = m2.q.pushFile(mailbox, secret, day, 'f2', now()) && room
    wipeBytes(secret)
  }
  if (places.length) save('f2')
  mailMoved.emit()
  return room || wait()
}

/** Runs and drops under way: a record has one owner at a time. */
export const busy = new Set<string>()

/** True when nothing is left of the record. `mine`: the caller is its owner already. */
export async function dropRecord(record: OutRecord, erasing: boolean, mine = false): Promise<boolean> {
  const { fid } = record
  if (!mine && busy.has(fid)) return false
  busy.add(fid)
  try {
    if (erasing && !(await erase(record))) return false
    for (const box of record.hw ?? []) mail.m2?.h.remove(unhex(box))
    if (f2.out[fid] === record) delete f2.out[fid]
    dropSealed(fid)
    // The erase stands in the record before its keys go: after a power cut nobody could ask for it any more.
    if (!erasing || (await saveAhead('f2'))) await engine.forgetSend(fid)
    saveSoft('f2')
    return true
  } finally {
    if (!mine) busy.delete(fid)
  }
}

/** "Delete for everyone": also what lies on the relays. An upload under way finds its message gone, and does it itself. */
export function eraseSent({ who, id, file }: Message): void {
  if (who !== 'me' || !file) return
  const fid = typeof file.f2 === 'string' ? file.f2 : undefined
  // Of one from older history only the keys are left.
  const record = recordOf(id)
    ?? (fid && (f2.out[fid] ?? addRecord({ fid, n: 1, mbs: [] }, { id, k: '', sz: file.size ?? 0, lid: '', lc: 0, meta: {}, ph: 3 })))
  if (!record) return
  // The save that takes the message along holds this, too: whatever cuts it off, the next sweep goes on.
  record.er = 1
  void dropRecord(record, true).catch(() => {})
}
