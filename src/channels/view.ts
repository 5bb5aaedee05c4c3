/** Which channel the screens are busy with, and what every part of the feature asks of a channel's record. */
import { unhex } from '../base/bytes.ts'
import { relays } from '../net/index.ts'
import { conversationKind, idIn } from '../state/keys.ts'
import { state } from '../state/state.ts'
import type { Hex } from '../state/types.ts'
import { avatarColor } from '../store/index.ts'

export const channelView = {
  /** The channel in the chat pane. */
  get curChannel(): Hex | null {
    return state.selected !== null && conversationKind(state.selected) === 'channel' ? idIn(state.selected) : null
  },
  /** A round of polls is running; no second one starts. */
  pollingChannels: false,
}

export const chIdBytes = (channel: { id: Hex }): Uint8Array => unhex(channel.id)
export const chPubBytes = (channel: { pub: Hex }): Uint8Array => unhex(channel.pub)
/** Null: known by its locator alone, its posts cannot be read. */
export const chSeedBytes = (channel: { seed?: Hex | null }): Uint8Array | null => (channel.seed ? unhex(channel.seed) : null)

export const chanColor = (channel: { id: Hex; _color?: string }): string => (channel._color ??= avatarColor(channel.id))

/** The first answer that any relay gives; null when none does. A channel has many readers, and one answer is enough. */
export async function feedRpcOne(request: Uint8Array): Promise<Uint8Array | null> {
  for (const relay of [...relays]) {
    if (!relay.anonCh.ready()) continue
    try {
      return await relay.anonCh.rpc(request)
    } catch {
      // The next one may know.
    }
  }
  return null
}
