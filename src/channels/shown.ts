/** What lists and headers show of a channel. */
import { markDirty } from '../base/screens.ts'
import { state } from '../state/state.ts'
import type { ChannelRecord } from '../state/types.ts'
import { blobUrlFor, cachedAddress, fileKeysState } from '../store/index.ts'

/** One that was deleted waits for the relays, and is seen nowhere. */
export const myChannels = (): ChannelRecord[] => Object.values(state.channels).filter(({ purge }) => !purge)

const asked = new Set<string>()
/** Once it is there, list and chat are painted again. A copy that this device has lost comes back with the next poll. */
export function channelPictureUrl(c: ChannelRecord): string | undefined {
  const id = c.avatarBlobId
  if (!id) return undefined
  const url = cachedAddress(id)
  if (!url && !asked.has(id)) {
    asked.add(id)
    void load(c, id).finally(() => asked.delete(id))
  }
  return url
}

async function load(c: ChannelRecord, id: string): Promise<void> {
  if (await blobUrlFor(id, c.avatarMime ?? 'image/webp')) return markDirty('contacts', 'chat')
  if (state.fileKey && (await fileKeysState(id)) === 'gone' && c.avatarBlobId === id) {
    c.avatarBlobId = null
    c.cursor = Math.min(c.cursor, c.avatarIdx ?? c.cursor)
  }
}
