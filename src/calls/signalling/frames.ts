/** The small frames that set a call up and end it. They travel inside the session like any text, only before all others. */
import { gConcat } from '../../base/bytes.ts'
import { messageOf } from '../../base/errors.ts'
import { CALL, sendFrame, wirePlain, withSendLock } from '../../messaging/index.ts'
import { _clWait, egressPromote } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'

export const C_OFFER = 0
export const C_ACCEPT = 1
export const C_RINGING = 2
export const C_REJECT = 3
export const C_BUSY = 4
export const C_CANCEL = 5
export const C_HANGUP = 6
const _OPN = ['OFFER', 'ACCEPT', 'RINGING', 'REJECT', 'BUSY', 'CANCEL', 'HANGUP']
export const opName = (op: number): string => _OPN[op] ?? String(op)

/** Why a call is refused, in a byte of the refusal. */
export const CALL_REJ_NO_RELAY = 1
export const CALL_REJ_UPDATE = 2

/** Diagnostics of the call flow: no key, token or name. */
export function _cl(...parts: unknown[]): void {
  console.info('[call]', ...parts)
}

/** True: sealed and queued, which does not mean that a relay or the peer has it. Never fails. */
export async function sendCall(key: PeerKey, op: number, body: Uint8Array = new Uint8Array()): Promise<boolean> {
  const c = state.contacts[key]
  if (!c?.dh || !state.sessions[key]) {
    _cl('cannot send', opName(op), 'without', !c ? 'a contact' : !c.dh ? 'their key' : 'a session')
    return false
  }
  _clWait.set(key, (_clWait.get(key) ?? 0) + 1)
  egressPromote(key)
  let sealed = false
  try {
    const frame = wirePlain(gConcat(Uint8Array.of(CALL, op), body))
    sealed = await withSendLock(key, () => sendFrame(key, frame, { cl: true, ...(op === C_OFFER && { bell: true }) }))
  } catch (error) {
    _cl(opName(op), messageOf(error))
  }
  const left = _clWait.get(key)! - 1
  if (left > 0) _clWait.set(key, left)
  else _clWait.delete(key)
  _cl(opName(op), sealed ? 'ok' : 'FAIL')
  return sealed
}
