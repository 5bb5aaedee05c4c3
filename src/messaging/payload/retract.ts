/** Taking one message back on both sides: named by its counter, and by a hash, since counters start anew with sessions. */
import { enc, gConcat, hex, readU32le, u32le, unhex } from '../../base/bytes.ts'
import { sha256 } from '../../core/index.ts'
import type { Hex, Message } from '../../state/types.ts'
import { MSGDEL, MSGDEL_MINE } from './markers.ts'

export const MSGDEL_BYTES = 14

/** What the hash is made of; empty for a message that cannot be retracted at the peer. */
export function msgDelKey(m: Pick<Message, 'text' | 'file'>): string {
  return m.text || (m.file?.fid ? `file:${m.file.fid}` : '')
}

export const msgDelHash = (m: Pick<Message, 'text' | 'file'>): Hex => hex(sha256(enc(msgDelKey(m))).subarray(0, 8))

/** `mine`: the sender of this frame wrote the message. Nothing for a hash that is not 8 bytes. */
export function msgDelBody(ctr: number, h8hex: Hex, mine: boolean): Uint8Array | undefined {
  if (!/^[0-9a-f]{16}$/.test(h8hex)) return undefined
  return gConcat(Uint8Array.of(MSGDEL, mine ? MSGDEL_MINE : 0), u32le(ctr), unhex(h8hex))
}

/** `theirs`: the sender of the frame wrote the message it names. */
export function readMsgDel(data: Uint8Array): { theirs: boolean; ctr: number; hash: Hex } {
  return { theirs: !!(data[1]! & MSGDEL_MINE), ctr: readU32le(data, 2), hash: hex(data.subarray(6, MSGDEL_BYTES)) }
}
