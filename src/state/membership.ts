/** Where this account stands in a group. The record keeps it in several fields; whoever wants to know asks here. */
import { state } from './state.ts'
import type { GroupRecord } from './types.ts'

export type Membership =
  /** Somebody wants to have this account in it, and it has not answered. */
  | 'invited'
  | 'joined'
  /** Whoever brought this account in has gone, or may invite nobody any more, before the creator's device heard of it. Only the creator can help. */
  | 'adrift'
  /** Never asked, removed, or not known to be in it yet. */
  | 'outside'
  /** Left or dissolved; the record stays until the others have been told. */
  | 'over'

export function membershipIn({ over, roster, myRole, adrift }: GroupRecord): Membership {
  if (over) return 'over'
  if (!myRole) return 'outside'
  if (!roster.includes(state.myKey)) return adrift ? 'adrift' : 'outside'
  return myRole === 'invited' ? 'invited' : 'joined'
}

/** It stands in the list, to be read at least. */
export const isKept = (g: GroupRecord): boolean => ['joined', 'adrift'].includes(membershipIn(g))

export const hasJoined = (g: GroupRecord | undefined): g is GroupRecord => !!g && membershipIn(g) === 'joined'
