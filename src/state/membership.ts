/** Where this account stands in a group. The record keeps it in several fields; whoever wants to know asks here. */
import { state } from './state.ts'
import type { GroupRecord } from './types.ts'

export type Membership =
  /** Somebody wants to have this account in it, and it has not answered. */
  | 'invited'
  | 'joined'
  /** Never asked, removed, or not known to be in it yet. */
  | 'outside'
  /** Left or dissolved; the record stays until the others have been told. */
  | 'over'

export function membershipIn({ over, roster, myRole }: GroupRecord): Membership {
  if (over) return 'over'
  if (!myRole || !roster.includes(state.myKey)) return 'outside'
  return myRole === 'invited' ? 'invited' : 'joined'
}

export const hasJoined = (g: GroupRecord | undefined): g is GroupRecord => !!g && membershipIn(g) === 'joined'
