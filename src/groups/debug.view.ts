/** What the client holds of groups, and every deed in them, for a script. */
import { unhex } from '../base/bytes.ts'
import { markDirty } from '../base/screens.ts'
import { openConversation, closeChat } from '../chats/index.ts'
import { safety_number } from '../core/index.ts'
import { fetchFile } from '../files/index.ts'
import { groupKey } from '../state/keys.ts'
import { state } from '../state/state.ts'
import type { GroupRecord, Hex, Message, PeerKey } from '../state/types.ts'
import { loadFileWhole } from '../store/index.ts'
import { saveNow } from '../vault/index.ts'
import { groupInvites } from './chain.ts'
import { earlyOf } from './early.ts'
import { sendGroupFile } from './files.ts'
import {
  groupAdd, groupCreate, groupLeave, groupRemove, groupRename, groupSetPolicy, groupSetRole, groupWipe,
} from './governing.ts'
import { groupAccept, groupDecline, type Refusal } from './operations.ts'
import { isOpenGroup, noteFork, sendGroupText } from './talk.ts'

/** One that has ended stays for the others, and is in no list. */
function held(gid: Hex): GroupRecord | undefined {
  const g = Object.hasOwn(state.groups, gid) ? state.groups[gid] : undefined
  return g?.over ? undefined : g
}
const messagesOf = (gid: Hex): Message[] => held(gid)?.messages ?? []
const told = async (refusal: Refusal): Promise<string | null> => refusal ?? null

export const open = {}

export const driven = {
  groupCreate: async (name: string, members: PeerKey[]) => groupCreate(name, members),
  groupAdd: (gid: Hex, key: PeerKey) => told(groupAdd(gid, key)),
  groupInviteOverlay: (gid: Hex, key: PeerKey) => told(groupAdd(gid, key, true)),
  groupRemove: (gid: Hex, key: PeerKey) => told(groupRemove(gid, key)),
  groupAccept: (gid: Hex) => told(groupAccept(gid)),
  groupDecline: (gid: Hex) => told(groupDecline(gid)),
  groupInvites: () => groupInvites().map(({ id }) => id),
  groupRename: (gid: Hex, name: string) => told(groupRename(gid, name)),
  groupSetRole: (gid: Hex, key: PeerKey, role: number) => told(groupSetRole(gid, key, role === 1)),
  groupSetPolicy: (gid: Hex, mode: number) => told(groupSetPolicy(gid, mode)),
  groupWipe: (gid: Hex) => told(groupWipe(gid)),
  groupLeave: (gid: Hex) => told(groupLeave(gid)),
  sendGroupText: (gid: Hex, text: string) => told(sendGroupText(gid, text, null)),
  sendGroupFile: (gid: Hex, bytes: ArrayLike<number>, name = 'f.bin', type = 'application/octet-stream') =>
    sendGroupFile(gid, new File([Uint8Array.from(bytes)], name, { type })),
  groupSetTtl(gid: Hex, code: number): void {
    const g = held(gid)
    if (!g) return
    g.disappearTtl = Math.trunc(code) || 0
    saveNow('debug')
    markDirty('chat')
  },
  groupSafety(_gid: Hex, key: PeerKey): string | null {
    try {
      return safety_number(state.account!, unhex(key))
    } catch {
      return null
    }
  },
  groupMarkFork(gid: Hex): boolean {
    const g = held(gid)
    if (!g) return false
    if (!g.forkSeen) noteFork(g)
    saveNow('debug')
    markDirty('chat')
    return true
  },
  openGroup(gid: Hex): boolean {
    const g = held(gid)
    if (g) openConversation(groupKey(gid))
    return !!g && isOpenGroup(g)
  },

  groupIds: () => Object.keys(state.groups).filter(held),
  groupWipedIds: () => Object.keys(state.groupWiped),
  groupState(gid: Hex) {
    const g = held(gid)
    if (!g) return null
    const { name, creator, headSeq, myRole, forkSeen } = g
    return {
      name, creator, roster: [...g.roster], roles: { ...g.roles }, left: Object.keys(g.left), invited: Object.keys(g.invited),
      invitePolicy: g.invitePolicy || 0, headSeq, myRole, msgCount: g.messages.length, forkSeen, wiped: !!g.wiped,
      disappearTtl: g.disappearTtl ?? 0, unread: g.unread || 0,
    }
  },
  gRole: (gid: Hex) => held(gid)?.myRole ?? null,
  groupMsgs: (gid: Hex) => messagesOf(gid).map(({ who, from, text, file, loc, lamport, ctr, expiry = 0 }) => ({
    who, from, text, hasFile: !!file, hasId: !!file?.id, decoupled: !!loc, size: file?.size, lamport, ctr, expiry,
  })),
  gMediaMsgs: (gid: Hex) => messagesOf(gid).flatMap(({ who, file }) => (file ? [{ who, name: file.name, mime: file.mime }] : [])),
  gPending: (gid: Hex) => earlyOf(gid).map(({ frame }) => frame.gtype),
  gForget(gid: Hex): boolean {
    const g = held(gid)
    if (!g) return false
    if (isOpenGroup(g)) closeChat()
    delete state.groups[gid]
    saveNow('debug')
    markDirty('chat', 'contacts')
    return true
  },
  async groupFileBytesLen(gid: Hex): Promise<number> {
    const id = messagesOf(gid).findLast(({ file }) => file?.id)?.file!.id
    return (id && (await loadFileWhole(id))?.length) || -1
  },
  async downloadGroupFile(gid: Hex): Promise<boolean | string | null> {
    if (!held(gid)) return null
    const m = messagesOf(gid).findLast(({ loc, file }) => loc && !file?.id)
    if (!m) return 'no decoupled msg'
    await fetchFile(m)
    return !!m.file?.id
  },
}
