/** Who is in a group, and how it is governed: what people decide in its sheets, which come late. */
import { gConcat, unhex } from '../base/bytes.ts'
import { t } from '../base/text.ts'
import { readCard, refreshMyCard } from '../contacts/index.ts'
import { state } from '../state/state.ts'
import type { GroupRecord, Hex, PeerKey } from '../state/types.ts'
import { markOwed } from '../store/index.ts'
import { gApply, gEnsure } from './chain.ts'
import { oweAll, oweChain, owedTexts, oweWord } from './duties.ts'
import { gBuildAddPayload, gParseEvent, gSignGenesis } from './events.ts'
import { G_INVITE, G_LEAVE, gAddEligible, gFrameHead } from './frames.ts'
import { keepInvite, keepLeave, mayInviteMore } from './kept.ts'
import {
  cutName, G_PAYLOAD_MAX, GROUP_MAX, nameBytes, OP_ADD, OP_POLICY, OP_REMOVE, OP_RENAME, OP_ROLE, OP_WIPE, POL_ADMINS, POL_ALL, ROLE_ADMIN,
} from './layout.ts'
import { recipients } from './members.ts'
import { addInvited, blacklist, changed, deleteGroup, guests, hearers, others, sayNext, type Refusal } from './operations.ts'
import { gParseInvite, gParseLeave, gSignInvite, gSignLeave } from './overlays.ts'
import { gCanInvite, gRecomputeRoster } from './roster.ts'
import { readOnly } from './talk.ts'

export function groupCreate(name: string, members: readonly PeerKey[]): { id: Hex } | { err: string } {
  const refusal = readOnly()
  if (refusal) return { err: refusal }
  const chosen = members.filter(gAddEligible)
  if (1 + chosen.length > GROUP_MAX) return { err: t('grp.tooMany', { n: GROUP_MAX }) }
  const { id, wire } = gSignGenesis(cutName(name || t('groupName.fallback')))
  const g = gEnsure(id)
  if (!g || gApply(g, gParseEvent(wire)!) !== 'applied') {
    delete state.groups[id]
    return { err: t('grp.createFail') }
  }
  g.myRole = 'creator'
  // Whom others tell of the group could not reach its founder otherwise.
  refreshMyCard()
  const q = readCard(state.myCard)?.q
  if (q) sayNext(g, OP_ADD, gBuildAddPayload(state.myKey, { q }), true)
  for (const k of chosen) sayNext(g, OP_ADD, gBuildAddPayload(k), true)
  gRecomputeRoster(g)
  oweChain(g, others(g))
  changed('group-create')
  return { id }
}

/** The creator adds through the chain, everybody else by an invitation of their own. `byWord`: the creator too. */
export function groupAdd(gid: Hex, k: PeerKey, byWord = false): Refusal {
  const g = state.groups[gid]
  const refusal = readOnly()
  if (refusal) return refusal
  if (!g?.creator || g.over) return t('grp.onlyCreatorAdd')
  if (g.myRole !== 'creator' && (g.myRole !== 'member' || !gCanInvite(g, state.myKey))) return t('grp.notAllowedInvite')
  if (g.roster.includes(k)) return t('grp.alreadyMember')
  if (g.roster.length >= GROUP_MAX) return t('grp.limit', { n: GROUP_MAX })
  if (!gAddEligible(k)) return t('grp.needFullCard')
  const payload = gBuildAddPayload(k)
  return g.myRole === 'creator' && !byWord ? addToChain(g, k, payload) : invite(g, k, payload)
}

function addToChain(g: GroupRecord, k: PeerKey, payload: Uint8Array): Refusal {
  if (!sayNext(g, OP_ADD, payload)) return t('grp.errApply')
  oweChain(g, others(g))
  oweAll(g, k) // Whoever was here before may have kept nothing.
  changed('group-add')
  return g.roster.includes(k) ? undefined : t('grp.errApply')
}

function invite(g: GroupRecord, k: PeerKey, payload: Uint8Array): Refusal {
  if (!mayInviteMore(g, state.myKey)) return t('grp.invitedMany')
  const overlay = gSignInvite(unhex(g.id), g.headSeq, payload, g.invited[state.myKey]?.ts)
  // Whoever left or was removed since the chain last changed counts as gone with everybody, whatever a member signs.
  const before = g.invited[k]
  const isKept = payload.length <= G_PAYLOAD_MAX && keepInvite(g, gParseInvite(overlay)!)
  if (isKept) gRecomputeRoster(g)
  if (!g.roster.includes(k)) {
    if (before) g.invited[k] = before
    else delete g.invited[k]
    return t('grp.onlyCreatorBack')
  }
  const frame = gConcat(gFrameHead(G_INVITE, g.id), overlay)
  oweWord(g, frame, [k], true)
  oweWord(g, frame, hearers(g, k))
  oweAll(g, k)
  changed('group-invite')
  return undefined
}

/** They are not told. Who knows them from here alone drops what is still on its way to them. */
export function groupRemove(gid: Hex, k: PeerKey): Refusal {
  const g = state.groups[gid]
  const isNobody = g?.myRole === 'creator' && (k === g.creator || !g.roster.includes(k))
  return isNobody ? readOnly() : groupChainOp(gid, OP_REMOVE, unhex(k), t('grp.onlyCreatorRemove'))
}

function groupChainOp(gid: Hex, opcode: number, payload: Uint8Array, notCreator = t('grp.onlyCreator')): Refusal {
  const g = state.groups[gid]
  if (readOnly()) return readOnly()
  if (g?.myRole !== 'creator' || g.over) return notCreator
  // A rule or a right decides over all whom members have brought in, and is not meant to.
  const isRule = opcode === OP_POLICY || opcode === OP_ROLE
  if (isRule) addInvited(g, guests(g))
  if (!sayNext(g, opcode, payload)) return t('grp.errApply')
  if (isRule) addInvited(g, guests(g))
  oweChain(g, others(g))
  changed('group-change')
  return undefined
}

export function groupRename(gid: Hex, name: string): Refusal {
  return name.trim() ? groupChainOp(gid, OP_RENAME, nameBytes(name.trim())) : t('grp.emptyName')
}
export function groupSetRole(gid: Hex, k: PeerKey, admin: boolean): Refusal {
  if (!state.groups[gid]?.roster.includes(k)) return t('grp.noMember')
  return groupChainOp(gid, OP_ROLE, gConcat(unhex(k), Uint8Array.of(admin ? ROLE_ADMIN : 0)))
}
export const groupSetPolicy = (gid: Hex, mode: number): Refusal =>
  groupChainOp(gid, OP_POLICY, Uint8Array.of(mode === POL_ALL ? POL_ALL : POL_ADMINS))

/** Ends it for everybody, also for members whom nobody here ever wrote to. */
export function groupWipe(gid: Hex): Refusal {
  const refusal = groupChainOp(gid, OP_WIPE, new Uint8Array())
  if (refusal) return refusal
  blacklist(gid, state.groups[gid]!.log.at(-1)!.wire)
  deleteGroup(gid)
  return undefined
}

export function groupLeave(gid: Hex): Refusal {
  const g = state.groups[gid]
  if (readOnly()) return readOnly()
  if (!g || g.myRole === 'creator' || !(g.adrift || g.roster.includes(state.myKey))) return undefined
  // Somebody says goodbye and leaves: that still goes to the members of this moment.
  const texts = owedTexts(g)
  for (const m of texts) if (m.pending && !m.gFail) markOwed(m, recipients(g))
  const overlay = gSignLeave(unhex(gid), g.headSeq)
  oweWord(g, gConcat(gFrameHead(G_LEAVE, gid), overlay), hearers(g))
  keepLeave(g, gParseLeave(overlay)!)
  gRecomputeRoster(g)
  deleteGroup(gid, texts)
  return undefined
}
