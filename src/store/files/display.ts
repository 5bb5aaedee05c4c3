import { addressGeneration, cacheBlob, cachedAddress } from './addresses.ts'
import { blobFromStored } from './stored.ts'

const blobLoading = new Map<string, Promise<string | undefined>>()

/** The one way in which screens show a stored file. Nothing when it can't be read; the next call tries again. */
export function blobUrlFor(id: string, mime?: string): Promise<string | undefined> {
  const known = cachedAddress(id)
  if (known !== undefined) return Promise.resolve(known)
  let loading = blobLoading.get(id)
  if (!loading) {
    loading = load(id, mime).finally(() => blobLoading.delete(id))
    blobLoading.set(id, loading)
  }
  return loading
}

async function load(id: string, mime: string | undefined): Promise<string | undefined> {
  const generation = addressGeneration()
  try {
    const blob = await blobFromStored(id, 0, mime)
    return blob ? cacheBlob(id, URL.createObjectURL(blob), generation) : undefined
  } catch {
    return undefined
  }
}
