/**
 * Whether the pictures that the record names are on this device: an account can move without its files. A store that gives no
 * answer proves nothing.
 */
import { markDirty } from '../../base/screens.ts'
import { span } from '../../base/time.ts'
import { recordReplaced } from '../../state/news.ts'
import { state } from '../../state/state.ts'
import { fileNames } from '../../store/index.ts'
import { amSecondary, save } from '../../vault/index.ts'
import { avIdbHas, avRepaint } from './stored.ts'

const RETRY_MS = 5000
const RETRY_TOP_MS = 300_000

let checking = false
let retry: ReturnType<typeof setTimeout> | undefined
let tries = 0

/** The own picture. While nobody knows, contacts are told no news and keep what they have. */
async function avCheckHere(): Promise<void> {
  const mine = state.myAvatar
  if (!mine || checking || retry !== undefined) return
  checking = true
  const found = await avIdbHas(mine.id).finally(() => (checking = false))
  if (state.myAvatar?.id !== mine.id) return startCheck()
  if (found === null) {
    retry = setTimeout(() => {
      retry = undefined
      startCheck()
    }, span(Math.min(RETRY_TOP_MS, RETRY_MS * 2 ** Math.min(6, tries++))))
    return
  }
  tries = 0
  state._avHere = found
  avRepaint(null)
}

/** Unless it is known already. */
export function startCheck(): void {
  if (state.myAvatar && state._avHere === null) void avCheckHere()
}

// Not within the load itself: its other followers come first.
recordReplaced.on(() => void setTimeout(() => (state.myAvatar && state._avHere === null ? startCheck() : avRepaint(null))))

/** Once, at the start: what is missing is forgotten, so that it is asked for again. */
export async function avBootCheck(): Promise<void> {
  startCheck()
  if (amSecondary()) return
  const pictures = Object.entries(state.contacts).flatMap(([key, c]) => (c.avBlob ? [{ key, c, avBlob: c.avBlob }] : []))
  // In one question: hundreds of them, right after a start, would keep the page from answering presses.
  const there = pictures.length ? await fileNames() : undefined
  if (!there) return
  let isMissing = false
  for (const { key, c, avBlob } of pictures) {
    if (there.has(avBlob) || state.contacts[key] !== c || c.avBlob !== avBlob) continue
    for (const field of ['avBlob', 'avTag', 'avMime'] as const) delete c[field]
    isMissing = true
  }
  if (!isMissing) return
  save('avatar')
  markDirty('contacts')
}
