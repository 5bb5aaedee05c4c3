/** The frames by which files are spoken of on a contact's session. Kinds 0 to 2 carried files before relays kept their pieces. */
import { gConcat } from '../base/bytes.ts'
import { FILE } from '../messaging/index.ts'

/** A link to a file that lies on the relays; a group member's word that the file arrived. */
export const MAIL_LINK = 3
export const MAIL_GOT = 4
export const FRAME_HEAD = 10

export const randFid = (): Uint8Array => crypto.getRandomValues(new Uint8Array(4))

const u16le = (value: number): Uint8Array => Uint8Array.of(value & 0xff, (value >> 8) & 0xff)

export const fileFrame = (kind: number, fid: Uint8Array, n1: number, n2: number, payload: Uint8Array): Uint8Array =>
  gConcat(Uint8Array.of(FILE), fid, Uint8Array.of(kind), u16le(n1), u16le(n2), payload)
