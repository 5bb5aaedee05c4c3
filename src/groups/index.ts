/**
 * Groups without a server: a chain that the creator signs, words that members sign for themselves, and a roster that everybody
 * derives from both. events.ts and overlays.ts are what is signed, chain.ts and kept.ts what is held, roster.ts what follows.
 */
export * from './layout.ts'
export {
  gBuildAddPayload, gCanonical, gKnownOpcode, gParseEvent, gPayloadExact, gSignEvent, gSignGenesis, readAdd, type AddPayload, type GroupEvent,
} from './events.ts'
export {
  gParseInvite, gParseLeave, gSignInvite, gSignLeave, type InviteOverlay, type LeaveOverlay,
} from './overlays.ts'
export { gApply, gCapWiped, gEnsure, groupInvites, gTail, myGroups, type Applied } from './chain.ts'
export { gCanInvite, gInviteAuthorized, gRecomputeRoster } from './roster.ts'
export { keepInvite, keepLeave, mayInviteMore, takeCounter } from './kept.ts'
export {
  G_DEL, G_INVITE, G_LEAVE, G_MEDIA, G_MEMB, G_MSG, G_SYNCREQ, G_SYNCRESP, gAddEligible, gDelFrame, gFrameHead, gMediaFrame, gMembFrames,
  gMsgFrame, gOverlayFrames, gReadFrame, gReadMemb, gReadMessage, gSyncReqFrame, gTtlOf, GVER, peerSupportsGroup,
  type GroupFrame, type GroupMessage,
} from './frames.ts'
