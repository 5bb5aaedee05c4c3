/** What keeps files going over time: each poll tick starts what is due, each minute clears up behind what is done. */
import { unhex } from '../base/bytes.ts'
import { messageOf as wordsOf } from '../base/errors.ts'
import { DAY_MS, MINUTE_MS, now, since, span } from '../base/time.ts'
import { established, mail, sidOf } from '../messaging/index.ts'
import { state } from '../state/state.ts'
import { fateOf, markWaiting } from '../store/index.ts'
import { may, saveSoft } from '../vault/index.ts'
import { ports } from './ports.ts'
import { f2, messageOf, ofGroup, repaint } from './records.ts'
import { clearDownloads, F2_TTL_MS } from './receiving/download.ts'
import { forgetOwed, offerErases, sendReports } from './receiving/owed.ts'
import { busy, dropRecord } from './sending/marks.ts'
import { kickUploads, noteFailed } from './sending/queue.ts'
import type { OutRecord } from './types.ts'

let sweptAt = 0

export function filesTick(): void {
  if (!may('read')) return
  linkAgain()
  kickUploads()
  if (since(sweptAt) < span(MINUTE_MS)) return
  sweptAt = now()
  try {
    sweep()
  } catch (error) {
    console.warn('Zelna: files:', wordsOf(error))
  }
}

/** The next tick looks at everything. */
export const sweepSoon = (): void => void (sweptAt = 0)

/**
 * The session that carried a link was replaced before the peer said that it came, or the peer says that it never came: the same link
 * goes once more. Who has it takes it once.
 */
function linkAgain(): void {
  for (const record of Object.values(f2.out)) {
    if (record.ph < 2 || record.er || ofGroup(record) || busy.has(record.fid) || !record.sid) continue
    const m = messageOf(record)
    if (!m || m.st === 2 || !established(record.k) || (sidOf(record.k) === record.sid && m.sctr !== undefined)) continue
    record.ph = 1
    markWaiting(m)
    saveSoft('f2')
    repaint(m)
  }
}

function sweep(): void {
  clearDownloads()
  const spent = ({ t0 }: { t0: number }): boolean => now() - t0 > F2_TTL_MS
  f2.got = f2.got.filter((owed) => !spent(owed))
  f2.erases = f2.erases.filter((owed) => !spent(owed))
  if (state.selfStatus !== 'invisible') {
    void sendReports()
    offerErases()
  }
  for (const record of Object.values(f2.out)) if (!busy.has(record.fid)) clearUp(record)
}

function clearUp(record: OutRecord): void {
  const drop = (erasing: boolean): void => void dropRecord(record, erasing).catch(() => {})
  if (record.er) return drop(true)
  // Nothing of it lies on a relay any more.
  if (now() - record.at > F2_TTL_MS + DAY_MS) {
    const m = messageOf(record)
    // Nor did the other side ever hear of it.
    const fate = m && fateOf(m)
    if (fate === 'uploads' || (fate === 'waits' && !ofGroup(record))) {
      noteFailed(record)
      repaint(m)
    }
    return drop(false)
  }
  if (record.ph < 3) return
  // A mark whose session was replaced is none that will still go.
  if (record.hw && mail.m2 && state.selfStatus !== 'invisible') {
    const { h } = mail.m2
    record.hw = record.hw.filter((box) => h.maySend(unhex(box)))
    if (!record.hw.length) delete record.hw
  }
  if (ofGroup(record)) {
    if (ports.groupGot(record)) drop(true)
    return
  }
  const m = messageOf(record)
  if (m?.file) m.file.f2 = record.fid
  // Whoever received it erases it. Its keys stay as long as the message names them, in the archive, too.
  else if (!record.hw) {
    delete f2.out[record.fid]
    saveSoft('f2')
  }
}

/** What was half fetched is never erased or reported by this device, also not afterwards. */
export function filesInvisible(): void {
  for (const download of Object.values(f2.downloads)) download.unseen = true
  forgetOwed()
}
