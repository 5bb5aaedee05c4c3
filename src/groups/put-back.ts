/**
 * An old copy of the record took the place of a newer one. Members have heard later numbers and hold later events: a message
 * under a number that was used would be taken for a repeat, and a founder who changes the group before the members have shown how it
 * went on splits it, until the device has heard of both branches.
 */
import { now } from '../base/time.ts'
import { hasJoined } from '../state/membership.ts'
import { state } from '../state/state.ts'
import { save } from '../vault/index.ts'
import { flushGroups, oweWord } from './duties.ts'
import { gSyncReqFrame } from './frames.ts'
import { recipients } from './members.ts'

/** More than anybody writes between two copies. */
const LEAP = 100_000

/** Two devices may go on from one copy, or one file be read twice: the time keeps their numbers apart. */
const laterNumber = (used: number): number => {
  const time = Math.floor(now() / 1000)
  return time > used ? time : used + LEAP
}

/** Called once, after the old copy was read. */
export function groupsPutBack(): void {
  for (const g of Object.values(state.groups)) {
    g.sendCtr = laterNumber(g.sendCtr)
    delete g.told
    if (hasJoined(g)) oweWord(g, gSyncReqFrame(g.id, g.headSeq), recipients(g))
  }
  save('groups-put-back')
  void flushGroups()
}
