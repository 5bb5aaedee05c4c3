/**
 * The pictures, fetched when somebody has to see them. They come past the browser's cache: which hundred a device has shown
 * is a trace of its account, and nothing could take it back from there.
 */
import { EMOJI_POOL } from './record.ts'

/** An image's address for every id. */
export type Pictures = ReadonlyMap<string, string>

let ids: Promise<string[]> | undefined
const images = new Map<string, string>()

async function get(file: string): Promise<Response> {
  const answer = await fetch(`./emoji/${file}`, { cache: 'no-store' })
  if (!answer.ok) throw new Error(`pictures: ${answer.status}`)
  return answer
}

/** All there are, in their own order. Fails without a connection. */
export function emojiManifest(): Promise<string[]> {
  ids ??= get('manifest.json').then(async (answer) => {
    const listed = ((await answer.json()) as { ids: { id: string }[] }).ids.map(({ id }) => id)
    if (listed.length < EMOJI_POOL) throw new Error('pictures: too few')
    return listed
  })
  ids.catch(() => {
    ids = undefined
  })
  return ids
}

export async function emojiImages(wanted: readonly string[]): Promise<Pictures> {
  await Promise.all(wanted.map(async (id) => {
    if (!images.has(id)) images.set(id, `data:image/svg+xml,${encodeURIComponent(await (await get(`${id}.svg`)).text())}`)
  }))
  return images
}
