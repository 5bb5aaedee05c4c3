/** The picture that stands where letters would. Templates ask at every repaint; a picture that has to be read first brings one. */
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { avUrlFor, knownAddress } from './addresses.ts'
import { avPeerOk } from './rules.ts'
import { avRepaint } from './stored.ts'

/** Its address, or nothing: there is none, it may not be seen, or it isn't read yet. */
export function personPicture(key: PeerKey | undefined): string | undefined {
  const c = key === undefined ? undefined : state.contacts[key]
  return avPeerOk(c) && c.avBlob ? pictureOf(c.avBlob, c.avMime, key!) : undefined
}

export function myPicture(): string | undefined {
  const mine = state.myAvatar
  return mine && state._avHere !== false ? pictureOf(mine.id, mine.mime, null) : undefined
}

function pictureOf(id: string, mime = 'image/webp', whose: PeerKey | null): string | undefined {
  const known = knownAddress(id)
  if (!known) void avUrlFor(id, mime).then((url) => url && avRepaint(whose))
  return known
}
