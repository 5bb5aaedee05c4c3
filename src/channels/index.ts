/**
 * Channels: one voice, any number of readers, and no list of them anywhere. Their owner signs and numbers what is published;
 * relays keep the row, and readers ask for it without a name. publish.ts makes a post, outbox.ts gives it to the relays in order,
 * owner.ts sees to it that no number is used twice; poll.ts and ingest.ts read, holes.ts comes back for what was missing.
 */
export { createChannel, follow, openKnownChannel, subscribeCard } from './begin.ts'
export { MAX_POST_TEXT } from './limits.ts'
export { deleteChannel, unsubscribeChannel } from './remove.ts'
export { sendPost, repostChannelPost } from './publish.ts'
export { flushChannelOutboxes, retryStuck } from './outbox.ts'
export { beaconOpenChannel, pollChannels, pollOneChannel } from './poll.ts'
export { forwardChannelPost, handleChannelForward, takeLatePictures } from './forward.ts'
export { healChannelOnRelays } from './heal.ts'
export { lacksPosts } from './holes.ts'
export { channelsPutBack, forgetOwnerSync } from './owner.ts'
export { feedBlobFetch, mediaAgain, mediaMoved, mediaReachable, mediaShare, mediaTrouble } from './media.ts'
export { memoryOf } from './memory.ts'
export { channelPictureUrl, myChannels } from './shown.ts'
export { chanColor } from './view.ts'
