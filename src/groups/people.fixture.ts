/** For tests: people who sign for a group, and a chain that grows event by event. */
import { gConcat, hex, unhex, ZERO32 } from '../base/bytes.ts'
import { account_new, account_sign, coreInit } from '../core/index.ts'
import { clearState, state } from '../state/state.ts'
import type { GroupRecord, PeerKey } from '../state/types.ts'
import { gApply, gEnsure } from './chain.ts'
import { gParseEvent, gSignEvent, gSignGenesis } from './events.ts'
import { nameBytes } from './layout.ts'

export interface Signer {
  key: PeerKey
  sign: Uint8Array
  account: Uint8Array
}
export function signer(): Signer {
  const account = account_new()
  const sign = account_sign(account)
  return { key: hex(sign), sign, account }
}

/** From now on what is signed is signed by this person. */
export function be({ key, sign, account }: Signer): void {
  state.account = account
  state.mySign = sign
  state.myKey = key
}

export async function freshGroup(name = 'Chess'): Promise<{ g: GroupRecord; creator: Signer }> {
  await coreInit()
  clearState()
  const creator = signer()
  be(creator)
  const { id, wire } = gSignGenesis(name)
  const g = gEnsure(id)!
  gApply(g, gParseEvent(wire)!)
  return { g, creator }
}

/** The creator's next event, signed and not yet applied. */
export const next = (g: GroupRecord, opcode: number, payload: Uint8Array, seq = g.headSeq + 1, prev = g.headHash) =>
  gParseEvent(gSignEvent(unhex(g.id), opcode, seq, prev ? unhex(prev) : ZERO32, payload).wire)!

export const say = (g: GroupRecord, opcode: number, payload: Uint8Array) => gApply(g, next(g, opcode, payload))

/** Somebody without a queue, as a payload adds them. */
export const adding = (key: PeerKey): Uint8Array => gConcat(unhex(key), nameBytes('x'), Uint8Array.of(0))
