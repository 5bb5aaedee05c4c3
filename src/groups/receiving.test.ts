import { beforeEach, expect, test } from 'vitest'
import { gConcat, unhex } from '../base/bytes.ts'
import { state } from '../state/state.ts'
import type { GroupRecord } from '../state/types.ts'
import { G_INVITE, G_LEAVE, gFrameHead } from './frames.ts'
import { OP_ADD } from './layout.ts'
import { gSignInvite, gSignLeave } from './overlays.ts'
import { adding, be, freshGroup, say, signer, type Signer } from './people.fixture.ts'
import { handleGroupFrame } from './receiving.ts'

let g: GroupRecord
let creator: Signer
let member: Signer
beforeEach(async () => {
  ;({ g, creator } = await freshGroup())
  member = signer()
  for (const { key } of [member, signer()]) {
    say(g, OP_ADD, adding(key))
    state.contacts[key] = { sign: unhex(key), dh: new Uint8Array(32), name: 'x', lastSeen: 0, unread: 0, messages: [] }
    state.sessions[key] = new Uint8Array(1)
  }
  g.myRole = 'creator'
})

/** What somebody signs under their own key, whoever brings it here. */
const hears = (from: Signer, who: Signer, gtype: number): void => {
  be(who)
  const said = gtype === G_LEAVE ? gSignLeave(unhex(g.id), 9) : gSignInvite(unhex(g.id), 9, adding(signer().key))
  be(creator)
  handleGroupFrame(from.key, gConcat(gFrameHead(gtype, g.id), said))
}
const owed = (): number => (g.words ?? []).reduce((sum, { due }) => sum + due.length, 0)

test('what members sign goes round among them, and what strangers sign under made-up keys does not', () => {
  const stranger = signer()
  for (let n = 0; n < 20; n++) {
    hears(stranger, signer(), G_INVITE)
    hears(stranger, signer(), G_LEAVE)
  }
  expect(owed()).toBe(0)
  hears(member, member, G_INVITE)
  expect(owed()).toBe(1)
  hears(member, member, G_LEAVE)
  expect(owed()).toBe(2)
})
