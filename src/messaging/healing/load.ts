/** What the saved record holds of sending and healing, made sound again. */
import { HEX32 } from '../../base/bytes.ts'
import { DAY_MS, now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { requeueOrphans } from '../sending/unsent.ts'
import { frameHit } from '../session/bubbles.ts'
import { sidDrop } from '../session/identity.ts'
import { isClr } from '../session/places.ts'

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
  for (const field of ['rkAt', 'lockQ', 'ctlU', 'gmU', 'delQ', 'clrP', 'tell', 'cleared'] as const) if (c[field] !== undefined && !Array.isArray(c[field])) delete c[field]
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
