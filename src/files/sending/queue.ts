/** Who uploads when: the oldest first, two at a time, and one more place for what is small. */
import { messageOf as wordsOf } from '../../base/errors.ts'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { DAY_MS, now, span } from '../../base/time.ts'
import { run as latches } from '../../state/run.ts'
import type { PeerKey } from '../../state/types.ts'
import { addMessage } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { ports } from '../ports.ts'
import { f2, isCurrent, messageOf, ofGroup, repaint } from '../records.ts'
import { fileRelays } from '../relays.ts'
import { engine } from '../thread.ts'
import type { OutRecord, Standstill, Waits } from '../types.ts'
import { sendLink } from './link.ts'
import { busy, dropRecord, planMarks } from './marks.ts'
import { mayUpload, upload } from './upload.ts'

const F2_FILES = 2
/** A voice note does not wait behind a film. */
const SMALL = 4 * 2 ** 20
const WAIT_MS = 3000
const WAIT_MAX_MS = 300_000
/** Of refusals, counted while relays could have taken a piece. */
const F2_UP_KEEP_MS = DAY_MS

/** When a record is tried again, and how many waits came in a row. */
const waits = new Map<string, { at: number; k: number }>()
const running = new Set<OutRecord>()

export function kickUploads(): void {
  if (!mayUpload() || !fileRelays().length) return
  const ready = Object.values(f2.out)
    .filter((record) => record.ph < 3 && !record.er && !busy.has(record.fid) && (waits.get(record.fid)?.at ?? 0) <= now())
    .sort((a, b) => a.t0 - b.t0)
  for (const record of ready) {
    const small = record.sz <= SMALL
    if (running.size >= F2_FILES + (small && [...running].every(({ sz }) => sz > SMALL) ? 1 : 0)) continue
    if (record.ph === 1 && earlierGoes(record)) continue
    void runOne(record)
  }
}

type Turn = Pick<OutRecord, 'k' | 't0' | 'sz'>
/** Files whose local copy is still being made. */
const coming = new Set<Turn>()
let lastTurn = 0
/** Taken at the press: copies of several files end in any order. */
export function takeTurn(k: string, sz: number): Turn {
  const turn = { k, sz, t0: (lastTurn = Math.max(now(), lastTurn + 1)) }
  coming.add(turn)
  return turn
}
export const endTurn = (turn: Turn): void => void coming.delete(turn)

/** After so many waits in a row a file holds up no other. */
const HOLDS_UP = 3
/** Photos sent together appear in their order: the link of a later one waits while an earlier small one is on its way. */
function earlierGoes({ k, t0 }: OutRecord): boolean {
  const going = Object.values(f2.out).filter((other) => other.ph < 2 && !other.er && (waits.get(other.fid)?.k ?? 0) < HOLDS_UP)
  return [...coming, ...going].some((other) => other.k === k && other.t0 < t0 && other.sz <= SMALL)
}

async function runOne(record: OutRecord): Promise<void> {
  const { fid } = record
  busy.add(fid)
  running.add(record)
  let why: Standstill | 'err' | null = null
  const begun = now()
  const online = fileRelays().length > 0
  try {
    why = record.ph === 0 ? await upload(record, () => waits.delete(fid)) : null
    if (!why && record.ph === 1 && !earlierGoes(record)) why = await sendLink(record)
    if (!why && record.ph === 2) await planMarks(record)
  } catch (error) {
    // The thread may have ended under it: what is stored is whole, and the next run goes on from there.
    console.warn('Zelna: an upload stopped:', wordsOf(error))
    why = 'wait'
  }
  try {
    await engine.closeSend(fid)
    if (why === 'wait') waitLonger(record, online ? now() - begun : 0)
    if (why === 'wait' && (record.bad ?? 0) > span(F2_UP_KEEP_MS)) why = 'stall'
    if (why && why !== 'wait' && why !== 'stale') await fail(record, why)
  } finally {
    busy.delete(fid)
    running.delete(record)
    repaint(messageOf(record))
    kickUploads()
  }
}

/** A device that was off, or found no relay, has been refused nothing, and goes on as soon as one is there. */
function waitLonger(record: OutRecord, refusedMs: number): void {
  if (!fileRelays().length) return void waits.delete(record.fid)
  const k = (waits.get(record.fid)?.k ?? 0) + 1
  const wait = Math.min(WAIT_MAX_MS, WAIT_MS * 2 ** (k - 1)) * (0.75 + Math.random() / 2)
  waits.set(record.fid, { at: now() + span(wait), k })
  if (refusedMs && record.ph === 0) record.bad = (record.bad ?? 0) + refusedMs + span(wait)
}

/** A session with the contact came up: links that waited for it go now. */
export function hurryUploads(key: PeerKey): void {
  for (const { k, fid } of Object.values(f2.out)) if (k === key) waits.delete(fid)
  kickUploads()
}

async function fail(record: OutRecord, why: Exclude<Standstill, 'wait' | 'stale'>): Promise<void> {
  const m = messageOf(record)
  if (m && why !== 'gone' && isCurrent(record)) {
    delete m.prog
    if (ofGroup(record)) {
      ports.groupFailed(record, m)
      if (record.g?.['retry']) toast(t('msg.retryFail'))
    } else {
      m.failed = true
      if (!m.file?.voice) addMessage(record.k, 'sys', t('sys.fileSendFail'))
    }
  }
  await dropRecord(record, true, true)
  save('f2')
}

/** Why nothing moves just now. */
export function standstillOf(record: OutRecord): Waits | undefined {
  // Saving fails, and without it nothing may leave: as a rule the disk is full.
  if (latches.saveWedged) return 'room'
  if (!fileRelays().length) return 'relay'
  return running.has(record) || !running.size || waits.get(record.fid)?.k ? undefined : 'turn'
}
