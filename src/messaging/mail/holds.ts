/**
 * Marks that ask relays to keep the next mailboxes of each accepted contact for long. Each carries a proof of work and
 * goes through the name service to two far relays of different families, never straight to a relay that is polled.
 */
import { DAY_MS, now } from '../../base/time.ts'
import { mail2_answer, mail2_grind_hold_bits, mail2_hold_request, session_recv_mailbox } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import type { Hex } from '../../state/types.ts'
import { saveSoft, searchWork } from '../../vault/index.ts'
import { stranger } from '../peers.ts'
import { neighbours, type MailStem } from '../ports.ts'
import { sidOf } from '../session/identity.ts'
import { m2Owner, mail, mailMoved } from './state.ts'

const M2_HOLD_AHEAD = 4
const M2_HOLD_BITS = 20
/** Most extra bits of work a relay may ask for, and how many relays get a copy. */
const M2_HOLD_SURGE_MAX = 4
const M2_HOLD_COPIES = 2
/** A relay's refusal: the work is below its present price. */
const M2_POW = 4
const M2_STEM_OFF_MS = DAY_MS
/** Mailbox, hour until which it is kept, extra bits of work. */
const MARK_LENGTH = 21

let stemOffUntil = 0

/** The name service's way out, unless a far relay showed that it serves no mail there. */
export const m2Stem = (): MailStem | undefined => (now() < stemOffUntil ? undefined : neighbours.stem())

// ── The plan ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** `touch`: a new online session restarts the terms. True when the plan changed. */
export function m2PlanHolds(t: number, touch: boolean): boolean {
  const { m2 } = mail
  if (!m2 || !state.mySign) return false
  let changed = touch
  for (const key of Object.keys(m2.hb)) {
    if (state.sessions[key] && !stranger(key)) continue
    delete m2.hb[key]
    changed = true
  }
  const renewed = touch ? m2.h.renew(M2_HOLD_AHEAD, t) : undefined
  const acks = ['f2']
  const marks: string[] = []
  for (const [key, session] of Object.entries(state.sessions)) {
    const c = state.contacts[key]
    if (!c) continue
    const sid = sidOf(key)
    const owner = m2Owner(key, sid)
    acks.push(owner)
    if (!c.sign || !sid || stranger(key)) continue
    marks.push(owner)
    const from = state.recvCursor[key] ?? 0
    const was = m2.hb[key]?.s === sid ? m2.hb[key] : undefined
    const box = (n: number): Uint8Array => session_recv_mailbox(session, c.sign!, state.mySign!, n)
    if (was?.f === from && (!renewed || renewed.has(owner))) continue
    try {
      for (let n = was?.f ?? from; was && n < Math.min(from, was.f + M2_HOLD_AHEAD); n++) m2.h.remove(box(n))
      for (let n = from; n < from + M2_HOLD_AHEAD; n++) m2.h.add(box(n), owner, t)
    } catch {
      continue // The core refuses this session: its mailboxes get their marks with the next plan.
    }
    m2.hb[key] = { s: sid, f: from }
    changed = true
  }
  const groups = Object.keys(state.groups).map((gid) => `g:${gid}`)
  const before = m2.q.len + m2.h.len
  m2.q.retainOwners([...acks, ...groups].join('\n'))
  m2.h.retainOwners([...marks, ...groups].join('\n'))
  return changed || m2.q.len + m2.h.len !== before
}

// ── Sending due marks ────────────────────────────────────────────────────────────────────────────────────────────

export function sendDueMarks(): void {
  const { m2 } = mail
  const stem = m2Stem()
  const files = neighbours.fileMarks()
  if (!m2 || (!stem && !files)) return
  const due = m2.h.takeDue(now())
  for (let at = 0; at + MARK_LENGTH <= due.length; at += MARK_LENGTH) {
    const record = due.subarray(at, at + MARK_LENGTH)
    const id = record.slice(0, 16)
    const until = new DataView(record.buffer, record.byteOffset).getUint32(16)
    if (files?.owns(id)) files.send(id, until, M2_HOLD_BITS + record[20]!)
    else if (stem) queueMark(id, until, stem)
    else m2.h.failed(id, now())
  }
}

/** Two marks due together must never reach the entry relay as one burst. */
let marks: Promise<void> = Promise.resolve()
function queueMark(id: Uint8Array, until: number, stem: MailStem): void {
  marks = marks.then(() => sendMark(id, until, stem)).catch(() => {})
}

async function sendMark(id: Uint8Array, until: number, stem: MailStem): Promise<void> {
  const { m2, invisibleSwitches } = mail
  if (!m2) return
  const wanted = (): boolean => mail.m2 === m2 && mail.invisibleSwitches === invisibleSwitches
    && state.selfStatus !== 'invisible' && m2.h.maySend(id)
  let placed = false
  if (now() >= stemOffUntil) {
    try {
      placed = await placeCopies(id, until, stem, wanted)
    } catch {
      // A fresh moment below.
    }
  }
  if (!wanted()) return // Dropped without a verdict: the plan no longer knows it.
  if (placed) m2.h.sent(id, until)
  else m2.h.failed(id, now())
  saveSoft('m2')
  mailMoved.emit()
}

async function placeCopies(id: Uint8Array, until: number, stem: MailStem, wanted: () => boolean): Promise<boolean> {
  const used: Hex[] = []
  let placed = false
  let surge = 0
  let body: Uint8Array | undefined
  while (used.length < M2_HOLD_COPIES && surge <= M2_HOLD_SURGE_MAX) {
    body ??= await m2Grind(id, until, M2_HOLD_BITS + surge, () => !wanted())
    if (!body || !wanted()) break
    const reply = await stem.mark(mail2_hold_request(body), used, wanted).catch(() => undefined)
    if (!reply || !wanted()) break
    const code = mail2_answer(reply.answer)
    if (code < 0) {
      stemOffUntil = now() + M2_STEM_OFF_MS
      break
    }
    if (code === M2_POW) {
      surge++
      body = undefined
      continue
    }
    used.push(reply.relay)
    placed ||= code === 0
  }
  return placed
}

/** The mark's proof of work; nothing once `gone`, or when 16 times the expected tries did not find it. */
export function m2Grind(id: Uint8Array, until: number, bits: number, gone: () => boolean): Promise<Uint8Array | undefined> {
  return searchWork(bits, {
    there: (start, iters) => ({ op: 'hold', mb: id, until, bits, start, iters }),
    here: (start, tries) => mail2_grind_hold_bits(id, until, bits, start, tries),
  }, gone)
}
