/** Two ways to a channel: founding one, and following somebody's by its address. */
import { hex } from '../base/bytes.ts'
import { messageOf } from '../base/errors.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { openConversation } from '../chats/index.ts'
import { feed_beacon_secret, feed_card_decode, feed_create } from '../core/index.ts'
import { channelKey } from '../state/keys.ts'
import { state } from '../state/state.ts'
import type { ChannelRecord, Hex } from '../state/types.ts'
import { linkAddr } from '../store/index.ts'
import { amSecondary, mayChange, save } from '../vault/index.ts'
import { _chOwnerSynced } from './owner.ts'

type Known = Pick<ChannelRecord, 'id' | 'pub' | 'seed' | 'owned' | 'name' | 'card'>

function keep(known: Known, owners?: Pick<ChannelRecord, 'secret' | 'locator'>): void {
  state.channels[known.id] = {
    ...known, cursor: 0, top: -1, posts: [], unread: 0, subCount: null, beaconSecret: hex(feed_beacon_secret()), beaconEpoch: -1,
    subscribed: true, ...owners,
  }
  save('chan-new')
}

/** The page stands still for a moment: relays ask for some work before they take a new channel. */
export function createChannel(name: string): Hex | null {
  if (!mayChange('represent')) return null
  try {
    const made = feed_create(name)
    const card = feed_card_decode(made.card)
    const id = hex(made.feedId)
    // Nothing of it can be on a relay yet.
    _chOwnerSynced.add(id)
    keep(
      { id, pub: hex(made.feedSignPub), seed: hex(card.feedSeed), owned: true, name, card: made.card },
      { secret: hex(made.secret), locator: made.locator },
    )
    card.free()
    made.free()
    return id
  } catch (error) {
    console.warn('Zelna: no channel was made:', messageOf(error))
    return null
  }
}

export type Subscribed = { id: Hex; already?: true } | { err: string }

export function subscribeCard(text: string): Subscribed {
  if (amSecondary()) return { err: t('tab.readonly') }
  const card = feed_card_decode((linkAddr(text)?.canon ?? text).trim())
  const { ok, subscribeCapable, canon, name } = card
  const [id, pub, seed] = [card.feedId, card.feedSignPub, card.feedSeed].map(hex) as [Hex, Hex, Hex]
  card.free()
  if (!ok) return { err: t('chan.errNotLink') }
  if (!subscribeCapable) return { err: t('chan.errLocator') }
  const known = state.channels[id]
  // The owner's word that it has ended still has to reach the relays.
  if (known?.purge) return { err: t('toast.channelDeleted') }
  if (known) return { id, already: true }
  keep({ id, pub, seed, owned: false, name: name || t('chan.title'), card: canon })
  return { id }
}

/** By an address that somebody pasted, scanned or pressed. Null, or why not. */
export function follow(address: string): string | null {
  const done = subscribeCard(address)
  if ('err' in done) return done.err
  openConversation(channelKey(done.id))
  if (!done.already) toast(t('toast.subscribed'))
  return null
}

/** False: it is none of those that are read here. */
export function openKnownChannel(address: string): boolean {
  const card = feed_card_decode(address)
  const id = hex(card.feedId)
  card.free()
  const c = state.channels[id]
  if (!c || c.purge) return false
  openConversation(channelKey(id))
  return true
}
