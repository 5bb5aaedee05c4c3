/**
 * From a typed text to a sealed frame and back. The road of one text, to be read in this order: sending/send.ts seals it
 * into sending/frames.ts or leaves it in sending/outbox.ts; at the peer, polling/poll.ts fetches it, receiving/spool.ts
 * keeps it until receiving/envelope.ts opened it, and receiving/dispatch.ts gives it to the chat. Below both lie payload/
 * (what a frame says) and session/ (whose turn of which session it is); healing/, mail/ and upkeep/ keep them alive.
 */

// Texts
export { MAX_TEXT_BYTES, pad, plainText, textFits, unpad } from './payload/format.ts'
export { sendTo } from './sending/send.ts'
export { dropQueuedText, flushOutbox, flushOutboxSoon, retryText, showPendingMe } from './sending/outbox.ts'
export {
  expiryFor, inboundTtlMs, secsForTtl, supportsRead, TTL_SECS, ttlLabel, ttlShort, ttlWireFor, VIEW_TTL_SECS,
} from './payload/timers.ts'
export { fileUndeposited, findMsgAny } from './session/bubbles.ts'
export { isMid, newMid } from './session/mids.ts'

// Replies
export { msgDelHash } from './payload/retract.ts'
export { cancelReply, quotedAuthor, replyChanged, replyTarget, startReply, type ReplyTarget } from './sending/reply-target.ts'
export { readReply, wrapReplyBytes } from './payload/reply.ts'

// Read receipts, presence, the own status
export { maybeSendRead, readReceiptsOn, scheduleRead } from './sending/receipts.ts'
export { broadcastPresence, presenceInfo, sendPresence, type PresenceInfo } from './sending/presence.ts'
export { SELF_STATUS_KEY, statusChanged } from './status.ts'

// Frames, for features that send over the pairwise session
export { withSendLock } from './session/lock.ts'
export { flushAllFrames, sealBatch, sealWhenFree, sendControl, sendFrame, type FrameTags } from './sending/frames.ts'
export { pskWrapOn, wireOut, wireOutCtl, wireOutMsg, wirePlain } from './payload/layer.ts'
export {
  AVATAR, BELL, CALL, CAP_AVATAR, CAP_BELL, CAP_CALL, CAP_DECOUPLE, CAP_GROUP, CAP_READ, CAP_SYNC, CHANNEL, CLEARCHAT, CTRL, FILE,
  FWD_VER, GROUP, MSGDEL, MSGDEL_MINE, PANIC, PSKSIG, READ, REPLY, SERVICE, SERVICE_VER, SYNC, TIMED, TIMEDV, WIPE,
} from './payload/markers.ts'
export { sendClearChat, sendMsgDelete, sendPskSignal, sendWipe } from './sending/controls.ts'
export { canTakeBack, nextCounter, placesOf, takeBack } from './session/whereabouts.ts'

// The shared secret of a chat
export { pskChanged, pskTagCheck } from './receiving/locked.ts'
export { retryLocked } from './receiving/retry-locked.ts'

// Sessions
export { handingOver, maySeal } from './gates.ts'
export { firstContactBundle, startSession, type FirstOutcome, type FoundBundle } from './sending/first-contact.ts'
export { fcBackoffClear, learnRoute, pfDrop } from './session/cached-first.ts'
export { established, holdFull, pushSeedHist, retireSession, sessionSeedHex, sidOf } from './session/identity.ts'
export { queueGroupInit } from './session/places.ts'
export { resetCounters } from './session/reset.ts'
export { purgePeerState } from './session/purge.ts'
export { cachePeerPq, fetchBundleFreshest, pqStale } from './session/peer-keys.ts'
export { abandonAllSessions, dropSession, queueReinit, queueReinitAll } from './healing/reinit.ts'

// Bots
export { isBot } from './session/peer-keys.ts'
export { botStarted, kickBotProbe, markAsBot } from './sending/bots.ts'
export { onBotButtonTap } from './receiving/service-frames.ts'

// Arrival: also for features that put a line into a 1:1 chat
export { incoming } from './receiving/arrival.ts'
export { isInSight, takePlaceBefore } from './receiving/late.ts'
export { deliverPayload, stampLifetime } from './receiving/dispatch.ts'
export { isHot, markHot, stranger } from './peers.ts'

// The road in, for the network and for boot
export { afterDrain, drainSpool, spoolEnvelopes } from './receiving/spool.ts'
export { pollSessions } from './polling/poll.ts'
export { pollStrangers, queuePad } from './polling/strangers.ts'
export { notePoll, pollRpcOk } from './polling/take.ts'
export { coverDeposit } from './mail/cover.ts'

// What the record keeps of delivery and healing
export { m2Inv, m2Load, m2Live, m2Owner, m2Vault, mail, mailMoved } from './mail/state.ts'
export { m2Grind } from './mail/holds.ts'
export { loadSelfHeal } from './healing/load.ts'

// Loops and joints
export { joinMessaging } from './joints.ts'
export { bgFast, jitterLoop, onVisibility, pollIdentity, setBgCalls, startMessaging } from './schedule.ts'
export {
  noOwnerYet, plugHandlers, plugNeighbours, plugSurroundings,
  type CatalogueRow, type FileMarks, type Handlers, type MailStem, type Neighbours, type Surroundings,
} from './ports.ts'

// Diagnostics
export { messagingFigures } from './figures.ts'
