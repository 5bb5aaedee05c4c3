/** A text without a delivery mark goes again after a day, a week and two weeks, then never. The peer shows it once. */
import { DAY_MS } from '../../base/time.ts'
import { mail2_missed_resend, mail2_next_resend } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, Message, PeerKey } from '../../state/types.ts'
import { REQ_AGE } from '../../store/index.ts'
import { m2Stats } from '../mail/cells.ts'
import { lastLeft } from '../polling/absence.ts'
import { flushOutboxSoon } from '../sending/outbox.ts'
import { eachMine, repaintChat } from '../session/bubbles.ts'
import { sxHold } from '../session/identity.ts'
import { sayLost } from '../session/lost.ts'
import { isMid } from '../session/mids.ts'
import { requeueMsgs } from '../session/requeue.ts'

/** Relays keep mail for a month. */
const KEPT_MS = 30 * DAY_MS
/** Whoever was here in the last days of it would have heard that it came. */
const WATCH_MS = 10 * DAY_MS

/** `online`: since when this client is online. What fell due before is scattered over hours, never sent in one burst. */
export function m2Resend(t: number, online: number): void {
  for (const [key, c] of Object.entries(state.contacts)) sayGone(key, c, t, online)
  for (const key of Object.keys(state.sessions)) {
    const c = state.contacts[key]
    // A bot knows no message ids: it would carry a command out again. To somebody ignored nothing goes unasked.
    if (!c || c.saved || c.bot || c.blocked) continue
    const due: Message[] = []
    eachMine(c, (m) => {
      if (m.st === 2 || m.pending || m.sctr === undefined || !isMid(m.mid) || !m.text || m.file || !m.ts) return
      // Relays may keep it for a month more. By then the peer has forgotten its id, and would show the text anew.
      if (t - m.ts > REQ_AGE) return
      const plan = (m.r2 ??= { n: 0, at: mail2_next_resend(m.ts, m.ts, 0) })
      if (plan.at >= 0 && plan.at < online) plan.at = mail2_missed_resend(plan.at, online)
      if (plan.at < 0 || plan.at > t) return
      plan.n++
      plan.at = mail2_next_resend(m.ts, t, plan.n)
      // A session that the peer has not opened yet goes to them again and again, and has few places: a copy would take one from a new text.
      if (!sxHold(key)) due.push(m)
    })
    if (!due.length) continue
    m2Stats.resent += due.length
    requeueMsgs(key, due)
    flushOutboxSoon()
  }
}

/** The last copy of a text has left the relays, and nobody has said that it came. */
function sayGone(key: PeerKey, c: Contact, t: number, online: number): void {
  const wentAt = lastLeft()
  const isLost = (m: Message): boolean => {
    const left = t - (m.sat ?? m.ts)
    // Away for so long since, this device may have missed the word: relays let go of that, too.
    if (online - wentAt > KEPT_MS && wentAt < t - left + KEPT_MS) delete m.w
    if (left > KEPT_MS - WATCH_MS && left <= KEPT_MS) m.w = 1
    return left > KEPT_MS && t - m.ts > REQ_AGE && !!m.w
  }
  if (!c.saved && !c.bot && sayLost(c, isLost)) repaintChat(key)
}
