/** What the screens let people do in their groups. */
import {
  clearGroupChat, deleteGroupMessage, groupAccept, groupAdd, groupCreate, groupDecline, groupLeave, groupRemove, groupRename, groupSetPolicy, groupSetRole,
  groupWipe, isSpreading, retryGroupMessage, sendGroupText,
} from '../../src/groups/index.ts'
import { state } from '../../src/state/state.ts'

/**
 * GroupJudge's Member type takes its `groups` from this object, so a key renamed here must be
 * renamed in GroupMembers too.
 */
export const groupDeeds = {
  accept: groupAccept, add: groupAdd, create: groupCreate, decline: groupDecline, leave: groupLeave, remove: groupRemove,
  rename: groupRename, policy: groupSetPolicy, role: groupSetRole, disband: groupWipe, retry: retryGroupMessage,
  // The last argument is all that sets this apart from `forget`.
  takeBack: (id: string, message: string) => deleteGroupMessage(id, message, true),
  /** Deletes a message on this side alone. */
  forget: (id: string, message: string) => deleteGroupMessage(id, message, false),
  clear: clearGroupChat,
  // A group that the state does not hold counts as not sending, and isSpreading is then never
  // called.
  saysSending: (id: string): boolean => !!state.groups[id] && isSpreading(state.groups[id]),
  say: (id: string, text: string) => sendGroupText(id, text, null),
}
