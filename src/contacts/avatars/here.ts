/**
 * Whether the pictures that the record names are on this device: an account can move without its files. A store that gives no
 * answer proves nothing.
 */
import { markDirty } from '../../base/screens.ts'
import { recordReplaced } from '../../state/news.ts'
import { state } from '../../state/state.ts'
import { fileNames } from '../../store/index.ts'
import { amSecondary, job, save, type Tempo } from '../../vault/index.ts'
import { avIdbHas, avRepaint } from './stored.ts'

/** While the store gives no answer. */
const AGAIN: Tempo = [5000, 300_000, true]

/** The own picture. While nobody knows, contacts are told no news and keep what they have. */
const ownPicture = job({
  name: 'own picture',
  needs: 'client',
  due: () => (state.myAvatar && state._avHere === null ? [state.myAvatar.id] : []),
  async run(id) {
    const found = await avIdbHas(id)
    if (state.myAvatar?.id !== id) return
    if (found === null) return void ownPicture.later(id, AGAIN)
    state._avHere = found
    avRepaint(null)
  },
})
export const startCheck = (): void => ownPicture.look()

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
