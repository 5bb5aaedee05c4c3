/**
 * Groups without a server: a chain that the creator signs, words that members sign for themselves, and a roster that everybody
 * derives from both. events.ts and overlays.ts are what is signed, chain.ts and kept.ts what is held, roster.ts what follows.
 * operations.ts and talk.ts are what people do; duties.ts sees to it that members get to know, receiving.ts hears them.
 */
export * from './layout.ts'
export {
  gBuildAddPayload, gCanonical, gKnownOpcode, gParseEvent, gPayloadExact, gSignEvent, gSignGenesis, readAdd, type AddPayload, type GroupEvent,
} from './events.ts'
export {
  gParseInvite, gParseLeave, gSignInvite, gSignLeave, type InviteOverlay, type LeaveOverlay,
} from './overlays.ts'
export { gApply, gCapWiped, gChangedAt, gEnsure, groupInvites, myGroups, type Applied } from './chain.ts'
export { gCanInvite, gRecomputeRoster } from './roster.ts'
export { keepInvite, keepLeave, mayInviteMore, takeCounter } from './kept.ts'
export {
  G_DEL, G_INVITE, G_LEAVE, G_MEDIA, G_MEMB, G_MSG, G_SYNCREQ, G_SYNCRESP, gAddEligible, gDelFrame, gFrameHead,
  gMediaFrame, gMembFrames, gMsgFrame, gOverlayFrames, gReadFrame, gReadMemb, gReadMessage, gSyncReqFrame, gTtlOf,
  peerSupportsGroup, type GroupFrame, type GroupMessage,
} from './frames.ts'
export {
  deleteGroup, groupAccept, groupAdd, groupCreate, groupDecline, groupLeave, groupRemove, groupRename, groupSetPolicy, groupSetRole,
  groupWipe, type Refusal,
} from './operations.ts'
export {
  canTakeBackInGroup, clearGroupChat, deleteGroupMessage, retryGroupMessage, sendGroupText, silenced, unreadGroups,
} from './talk.ts'
export { retryGroupFile, sendGroupFile } from './files.ts'
export { flushGroups } from './duties.ts'
export { handleGroupFrame } from './receiving.ts'
export { groupsPutBack } from './put-back.ts'
export { joinGroups } from './joints.ts'
export { plugGroups, type GroupScreens } from './ports.ts'
