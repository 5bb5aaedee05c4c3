/** What every file here counts by. Tags, numbers and bounds are spoken by every build. */
import { enc } from '../base/bytes.ts'

/** Begins whatever a group has signed: the core signs nothing else for a group. */
export const GTAG = enc('ZELNA/grp/1')
export const GTAG_LEAVE = enc('ZELNA/grp/1/leave')
export const GTAG_INVITE = enc('ZELNA/grp/1/invite')
export const GTAG_ID = enc('ZELNA/grp/1/id')

export const OP_GENESIS = 0
export const OP_ADD = 1
export const OP_REMOVE = 2
export const OP_RENAME = 3
export const OP_ROLE = 4
export const OP_WIPE = 5
export const OP_POLICY = 6
/** Hashes of events on another branch that say nothing any more. Clients that do not know it keep it, like all that they do not know. */
export const OP_UNITE = 7

/** Who may invite: the creator alone, every member, the creator and the admins. */
export const POL_CREATOR = 0
export const POL_ALL = 1
export const POL_ADMINS = 2
export const ROLE_ADMIN = 1

/** Members, the creator among them: all devices must count alike; another number splits groups. */
export const GROUP_MAX = 100
export const GROUPS_MAX = 128
/** A full group takes 101 events; the rest is for those who come and go. */
export const G_LOG_MAX = 512
export const G_PAYLOAD_MAX = 8192
/** Bytes of a whole chain: 512 members with their bundles fit in. */
export const G_CHAIN_MAX = 2 ** 20
/** Above the members, so that two admins at their own limit leave room for a third. */
export const G_INVITED_MAX = GROUP_MAX + 16
export const G_INVITE_PER_INVITER = 10
/** As many as a word of leaving can matter for, members and guests: so there is always room for one more. */
export const G_LEFT_MAX = GROUP_MAX + G_INVITED_MAX

const NAME_UNITS = 48
export const cutName = (name: string): string => name.slice(0, NAME_UNITS)
/** As it stands in a payload: its length, then its bytes. */
export function nameBytes(name: string): Uint8Array {
  const bytes = enc(cutName(name))
  return Uint8Array.of(bytes.length, ...bytes)
}
