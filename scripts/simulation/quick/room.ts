/** The groups of one account, without the rest of the client. The bundle made of this file is evaluated once for each start of a device. */
import { account_new, account_sign, coreInit } from '../../../src/core/index.ts'
import { hex } from '../../../src/base/bytes.ts'
import { flushGroups, memberAnew } from '../../../src/groups/duties.ts'
import { groupsPutBack, handleGroupFrame } from '../../../src/groups/index.ts'
import { state } from '../../../src/state/state.ts'
import type { Contact, PeerKey } from '../../../src/state/types.ts'
import { groupDeeds } from '../group-deeds.ts'
import { road } from './mail.ts'

/**
 * These fields of `state` are what one start hands to the next: `record` copies them out, `start`
 * puts them back. `Kept` follows from this list, so a field left out here is lost at a restart.
 */
const KEPT = ['account', 'mySign', 'myKey', 'contacts', 'groups', 'groupWiped', 'groupsDeclined', 'groupsTurnedAway', 'groupsEarly'] as const
export type Kept = Pick<typeof state, (typeof KEPT)[number]>

export async function start(lay: typeof road.lay, kept?: Kept) {
  await coreInit()
  road.lay = lay
  // With a record the old account comes back; only without one is a new account made, and `mySign`
  // and `myKey` are then derived from it in that order.
  if (kept) Object.assign(state, kept)
  else {
    state.account = account_new()
    state.mySign = account_sign(state.account)
    state.myKey = hex(state.mySign)
  }
  return {
    key: state.myKey, state, groups: groupDeeds,
    know(key: PeerKey, name: string, sign: Uint8Array): void {
      const q = { id: '00'.repeat(16), token: '00'.repeat(16), pow: false }
      state.contacts[key] = { sign, dh: new Uint8Array(32), name, lastSeen: 0, unread: 0, messages: [], q } satisfies Contact
    },
    hear: handleGroupFrame, anew: memberAnew, putBack: groupsPutBack, flush: flushGroups,
    // The clone cuts the record loose from the live `state`, so changes after the call do not
    // reach it.
    record: (): Kept => structuredClone(Object.fromEntries(KEPT.map((field) => [field, state[field]])) as unknown as Kept),
  }
}
export type Room = Awaited<ReturnType<typeof start>>
