/**
 * Display addresses of opened pictures. Apart from those of the chats' files: a long look through photos would push the faces out
 * of the list.
 */
import { recordReplaced } from '../../state/news.ts'
import { state } from '../../state/state.ts'
import { blobFromStored } from '../../store/index.ts'

/** A screen may be just about to load it. */
const LINGER_MS = 1500

const _avUrl = new Map<string, string>()
const _avUrlLoading = new Map<string, Promise<string | undefined>>()
/** A lock ends what is still being read. */
let generation = 0

export const knownAddress = (id: string): string | undefined => _avUrl.get(id)

/** Nothing when the picture can't be read; the next call tries again. */
export function avUrlFor(id: string, mime: string): Promise<string | undefined> {
  const known = _avUrl.get(id)
  if (known) return Promise.resolve(known)
  let loading = _avUrlLoading.get(id)
  if (!loading) {
    loading = load(id, mime).finally(() => _avUrlLoading.delete(id))
    _avUrlLoading.set(id, loading)
  }
  return loading
}

async function load(id: string, mime: string): Promise<string | undefined> {
  const begun = generation
  const picture = await blobFromStored(id, 0, mime).catch(() => null)
  if (!picture || begun !== generation) return undefined
  const url = URL.createObjectURL(picture)
  _avUrl.set(id, url)
  return url
}

export function forgetAddress(id: string): void {
  const url = _avUrl.get(id)
  if (!url) return
  _avUrl.delete(id)
  setTimeout(() => URL.revokeObjectURL(url), LINGER_MS)
}

/** At a lock no opened picture stays. */
export function revokeAvatars(): void {
  generation++
  for (const url of _avUrl.values()) URL.revokeObjectURL(url)
  _avUrl.clear()
}

// Another tab may have replaced a picture.
recordReplaced.on(() => {
  const named = new Set([state.myAvatar?.id, ...Object.values(state.contacts).map(({ avBlob }) => avBlob)])
  for (const id of [..._avUrl.keys()]) if (!named.has(id)) forgetAddress(id)
})
