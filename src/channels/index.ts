/** Feeds with one writer and many readers. Until they are built, only what other parts of the client know of them. */
export { chanColor, channelView, chIdBytes, chPubBytes, chSeedBytes, feedRpcOne, leaveChannel } from './view.ts'
