/**
 * An old copy of the record took the place of a newer one. Members have heard later numbers and hold later events: a message
 * under a number that was used would be taken for a repeat, and a second event for the same place would split the group for good.
 */
import { state } from '../state/state.ts'
import { save } from '../vault/index.ts'
import { fallBehind } from './behind.ts'
import { flushGroups, oweWord } from './duties.ts'
import { gSyncReqFrame } from './frames.ts'
import { recipients } from './members.ts'

/** More than anybody writes between two copies. */
const LEAP = 100_000

/** Called once, after the old copy was read. */
export function groupsPutBack(): void {
  for (const g of Object.values(state.groups)) {
    g.sendCtr += LEAP
    delete g.told
    const members = recipients(g)
    if (g.over || !members.length || !g.roster.includes(state.myKey)) continue
    if (g.myRole === 'creator') fallBehind(g)
    oweWord(g, gSyncReqFrame(g.id, g.headSeq), members)
  }
  save('groups-put-back')
  void flushGroups()
}
