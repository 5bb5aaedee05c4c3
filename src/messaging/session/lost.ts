/** What will not arrive by itself any more says so, and can be sent again. */
import { state } from '../../state/state.ts'
import type { Contact, Message } from '../../state/types.ts'
import { eachMine } from './bubbles.ts'
import { isMid } from './mids.ts'

/** Only where nothing can bring it: "not sent" needs proof as much as "delivered". */
export function sayLost(c: Contact, isLost: (m: Message) => boolean): boolean {
  // An older build confirms nothing, whatever it reads.
  if (c.lastIn && !c.sync) return false
  let said = false
  eachMine(c, (m) => {
    if (m.st !== 1 || m.read || m.pending || m.failed || !isMid(m.mid) || !m.text || m.file) return
    // They spoke after it, and were invisible: most likely it was read.
    if ((m.sat ?? m.ts) < (c.hidAt ?? 0) || !isLost(m)) return
    m.failed = said = true
  })
  if (said) state._mut++
  return said
}
