/** The groups this account knows, and the one way in which a chain grows. */
import { bytesEq, hex, unhex } from '../base/bytes.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { group_verify } from '../core/index.ts'
import { isKept, membershipIn } from '../state/membership.ts'
import { state } from '../state/state.ts'
import type { GroupRecord, Hex } from '../state/types.ts'
import { gKnownOpcode, gPayloadExact, groupIdOf, readEvent, type GroupEvent } from './events.ts'
import { G_CHAIN_MAX, G_LOG_MAX, GROUPS_MAX, OP_GENESIS } from './layout.ts'
import { foldChain, gRecomputeRoster } from './roster.ts'

const WIPED_MAX = 256

/** The record of a group, made when it is new; nothing for one that was dissolved, and beyond what is kept. */
export function gEnsure(gid: Hex): GroupRecord | undefined {
  if (Object.hasOwn(state.groupWiped, gid)) return undefined
  const known = state.groups[gid]
  if (known) return known
  if (Object.keys(state.groups).length >= GROUPS_MAX) {
    const ended = Object.values(state.groups).find(({ over, roster }) => over && !roster.length)
    if (!ended) return undefined
    delete state.groups[ended.id]
  }
  return (state.groups[gid] = {
    id: gid, name: t('groupName.fallback'), creator: null, log: [], headSeq: -1, headHash: '', roster: [], roles: {}, left: {},
    invited: {}, invitePolicy: 0, myRole: null, messages: [], lamport: 0, sendCtr: 0, unread: 0, forkSeen: false, recvCtr: {},
  })
}

/**
 * `buffer`: something before it is missing, ask for it. `fork`: the creator has signed two different events for one place.
 * An event without an effect on the roster is applied all the same, or the chain could not go on.
 */
export type Applied = 'applied' | 'noop' | 'buffer' | 'fork' | 'invalid'

/** `defer`: the caller folds the roster once after a batch. */
export function gApply(g: GroupRecord, event: GroupEvent, defer = false): Applied {
  const { opcode, seq, payload } = event
  const hash = hex(event.hash)
  const isSigned = () => group_verify(event.creator, event.canonical, event.sig)
  if (hex(event.gid) !== g.id || (gKnownOpcode(opcode) && !gPayloadExact(opcode, payload))) return 'invalid'

  if (opcode === OP_GENESIS) {
    if (seq !== 0 || !bytesEq(groupIdOf(event.creator, payload.subarray(0, 32)), event.gid) || !isSigned()) return 'invalid'
    if (g.creator) return g.log[0]?.hash === hash ? 'noop' : 'fork'
    g.creator = hex(event.creator)
    g.log = []
  } else {
    if (!g.creator) return 'buffer'
    if (g.log[seq]?.hash === hash) return 'noop'
    if (hex(event.creator) !== g.creator || !isSigned()) return 'invalid'
    if (seq <= g.headSeq) return 'fork'
    if (seq !== g.headSeq + 1) return 'buffer'
    if (hex(event.prev) !== g.headHash) return 'fork'
    if (g.log.length >= G_LOG_MAX || foldChain(g).size + event.wire.length > G_CHAIN_MAX) return 'invalid'
  }
  g.log.push({ seq, hash, wire: hex(event.wire) })
  g.headSeq = seq
  g.headHash = hash
  if (!defer) gRecomputeRoster(g)
  return 'applied'
}

/** Dissolved groups stay dissolved, the latest of them. */
export const gCapWiped = (): void => keepLatest(state.groupWiped, WIPED_MAX)

export function keepLatest(map: Record<Hex, unknown>, most: number): void {
  const ids = Object.keys(map)
  for (const id of ids.slice(0, Math.max(0, ids.length - most))) delete map[id]
}

export const myGroups = (): GroupRecord[] => Object.values(state.groups).filter(isKept)
export const groupInvites = (): GroupRecord[] => Object.values(state.groups).filter((g) => membershipIn(g) === 'invited')

/** When its creator last changed it: so a group where nobody has said anything yet stands among the latest chats. */
export function gChangedAt({ log }: GroupRecord): number {
  const last = log.at(-1)
  return last ? Math.min(readEvent(unhex(last.wire))?.ts ?? 0, now()) : 0
}
