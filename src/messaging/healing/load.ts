/** What the saved record holds of healing, made sound again, and texts that a crash left between the press and the send. */
import { HEX32 } from '../../base/bytes.ts'
import { DAY_MS, now } from '../../base/time.ts'
import { pfObj } from '../../state/ledgers.ts'
import { state } from '../../state/state.ts'
import type { Contact, Message, PeerKey } from '../../state/types.ts'
import { REQ_AGE } from '../../store/index.ts'
import { eachMine, frameHit, itemHit, rsHit } from '../session/bubbles.ts'
import { handOver } from '../session/cached-first.ts'
import { sidDrop } from '../session/identity.ts'
import { isMid, newMid } from '../session/mids.ts'
import { isClr, requeueMsgs } from '../session/requeue.ts'

/** After the contacts, the outbox and the frame queues stand. */
export function loadSelfHeal(): void {
  sidDrop()
  state._rxMidIdx = {}
  // The page died while a frame travelled. That one goes on by itself, and a bot would obey a second one, too.
  state.outbox = state.outbox.filter((item) => !state.outFrames[item.key]?.some(frameHit(item)))
  for (const [key, c] of Object.entries(state.contacts)) {
    if (c.saved) continue
    repairFields(c)
    requeueOrphans(key, c)
  }
}

function repairFields(c: Contact): void {
  if (c.oe !== undefined && !HEX32.test(c.oe)) delete c.oe
  if (c.sx !== undefined && c.sx?.r !== 'i' && c.sx?.r !== 'r') delete c.sx
  for (const field of ['rkAt', 'lockQ', 'ctlU', 'gmU', 'delQ'] as const) if (c[field] !== undefined && !Array.isArray(c[field])) delete c[field]
  // A deposited clear-chat is never sent again.
  if (c.ctlU) c.ctlU = c.ctlU.filter((sent) => sent?.p && !isClr(sent.p))
  // Older records kept the times of repairs under another name; they count against the same budget.
  const old = c as Contact & { irAt?: unknown }
  if (Array.isArray(old.irAt)) {
    const today = old.irAt.filter((at): at is number => typeof at === 'number' && now() - at < DAY_MS)
    if (today.length) c.rkAt = [...new Set([...(c.rkAt ?? []), ...today])].sort((a, b) => a - b)
  }
  delete old.irAt
}

/** The page died between the press and the send: neither the outbox nor a sealed frame holds the text. */
function requeueOrphans(key: PeerKey, c: Contact): void {
  const items = state.outbox.filter((item) => item.key === key && !item.ctrl)
  const frames = state.outFrames[key] ?? []
  const orphans: Message[] = []
  eachMine(c, (m) => {
    if (!m.pending || m.failed || !m.text || m.file || m.fwd) return
    if (items.some((item) => itemHit(item)(m)) || frames.some((frame) => frame.rs && rsHit(frame.rs)(m))) return
    orphans.push(m)
  })
  if (!orphans.length) return
  // Their first contact was under way: its very bytes are kept and go again, so nobody can see this one twice.
  const first = pfObj(key)
  const ofFirst = orphans.find((m) => isMid(m.mid) && m.mid === c.sx?.mid)
  const riding = first?.own.startsWith('live:') ? ofFirst : undefined
  // All others never left, or a frame would hold them. Without its bytes the text of a first contact may have landed.
  const mayGo = (m: Message): boolean => now() - m.ts < REQ_AGE && (!!c.sync || m !== ofFirst)
  const again = orphans.filter((m) => m === riding || mayGo(m)).sort((a, b) => a.ts - b.ts)
  for (const m of orphans) {
    if (again.includes(m)) continue
    // A month old, or this peer may show it twice: the person decides.
    delete m.pending
    m.failed = true
    state._mut++
  }
  for (const m of again) if (!isMid(m.mid)) m.mid = newMid()
  requeueMsgs(key, again)
  for (const item of state.outbox) {
    const m = item.key === key && again.find(itemHit(item))
    if (!m) continue
    delete item.rq // The person pressed send: it leaves also while they are invisible.
    if (m === riding) handOver(key, first!, item)
  }
}
