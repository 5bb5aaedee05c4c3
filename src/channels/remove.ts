/** The ways to part with a channel. Only its owner ends it, and that word is kept until all relays have it. */
import { hex, unhex } from '../base/bytes.ts'
import { markDirty, toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { closeChat } from '../chats/index.ts'
import { req_purge_feed } from '../core/index.ts'
import { depositAll, depRefusal, relays, type RelayEntry } from '../net/index.ts'
import { channelKey } from '../state/keys.ts'
import { state } from '../state/state.ts'
import type { ChannelRecord, Hex } from '../state/types.ts'
import { mayChange, save } from '../vault/index.ts'
import { noteThin } from './archive.ts'
import { forgetChannel } from './memory.ts'
import { emptyOutbox } from './outbox.ts'

function leavePane(id: Hex): void {
  if (state.selected === channelKey(id)) closeChat()
  markDirty('contacts')
}

export function unsubscribeChannel(id: Hex): void {
  const c = state.channels[id]
  if (!c || !mayChange()) return
  // An own one that was ended elsewhere may still hold posts: counted as waiting, they would hold up a new release.
  emptyOutbox(c)
  delete state.channels[id]
  forgetChannel(id)
  save('chan-gone')
  leavePane(id)
  toast(t('toast.unsubscribed'))
}

export async function deleteChannel(id: Hex): Promise<void> {
  const c = state.channels[id]
  if (!mayChange('represent')) return
  if (!c?.owned || c.purge) return
  emptyOutbox(c)
  // Without the owner's secret nobody could ever end it: the signed word outlives the record.
  c.purge = wordOfEnd(c)
  delete c.thin
  c.posts = []
  save('chan-gone')
  leavePane(id)
  toast(t((await tellEnd(c)) ? 'toast.channelDeleted' : 'chan.deleteLater'))
}

const wordOfEnd = ({ secret }: ChannelRecord): Hex => hex(req_purge_feed(unhex(secret!), Math.floor(now() / 1000)))

/** True once every relay has heard of it: one that has not gives the posts to whoever has the link. */
async function tellEnd(c: ChannelRecord): Promise<boolean> {
  if (!relays.length) return false
  c.thin ??= Object.fromEntries(relays.map(({ url }) => [url, 0]))
  const untold = (): RelayEntry[] => relays.filter(({ url }) => c.thin?.[url] !== undefined)
  await Promise.all(untold().filter(({ anonCh }) => anonCh.ready()).map(async (relay) => {
    const word = unhex(c.purge!)
    if (await depositAll('anonCh', word, relay).catch(() => false)) noteThin(c, relay.url, undefined)
    // Another copy of this owner may have ended it at a later time.
    else if (depRefusal(word)) c.purge = wordOfEnd(c)
  }))
  save('chan-gone')
  if (untold().length) return false
  if (state.channels[c.id] === c) delete state.channels[c.id]
  forgetChannel(c.id)
  return true
}

/** Ends of which some relay has not heard yet. */
export async function flushPurges(): Promise<void> {
  for (const c of Object.values(state.channels)) if (c.purge) await tellEnd(c)
}
