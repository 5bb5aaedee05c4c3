/** The picture that stands where letters would. Templates ask at every repaint; a picture that has to be read first brings one. */
import { sleep, whenIdle } from '../../base/time.ts'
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
  if (!known) {
    asked.set(id, { mime, whose })
    opening ??= openAsked().finally(() => (opening = undefined))
  }
  return known
}

/** A window shows about as many. Hundreds at once would hold up every press for half a second. */
const FIRST = 12
const BESIDE = 4
const IDLE_MS = 500
const asked = new Map<string, { mime: string; whose: PeerKey | null }>()
let opening: Promise<void> | undefined

/** The list is painted once for the first ones, and once for all others. */
async function openAsked(): Promise<void> {
  const come = new Set<PeerKey | null>()
  const show = (): void => {
    for (const whose of come) avRepaint(whose)
    come.clear()
  }
  // All that one repaint asks for.
  await sleep(0)
  for (let many = FIRST; asked.size; many = BESIDE) {
    await Promise.all([...asked].slice(0, many).map(async ([id, { mime, whose }]) => {
      if (await avUrlFor(id, mime)) come.add(whose)
      asked.delete(id)
    }))
    if (many === FIRST) show()
    // Each one holds the page for a moment, and nobody looks at the others yet.
    await new Promise<void>((goOn) => whenIdle(goOn, IDLE_MS))
  }
  show()
}
