/** Keeps out of the record what is of no use any more or what a hostile peer made up. */
import { DAY_MS, now } from '../../base/time.ts'
import type { ChannelPost, ChannelPostMedia, ChannelRecord, Message } from '../../state/types.ts'
import { isPlain } from './record.ts'

/** A day more than relays keep such a deposit: afterwards the locator finds nothing. */
const LOC_KEEP_MS = 366 * DAY_MS
const CHANNEL_POSTS = 500

/** Runs over every message on every save: a clean list comes back as the same object, and so does a clean message. */
export function sanitizeMsgs(list: readonly Message[] | undefined): readonly Message[] {
  const locatorsFrom = now() - LOC_KEEP_MS
  const spent = (message: Message): boolean => message.loc !== undefined && message.who === 'me' && message.ts < locatorsFrom
  if (!list?.some(spent)) return list ?? []
  return list.map((message) => {
    if (!spent(message)) return message
    const { loc: _, ...clean } = message
    return clean
  })
}

/** Repairs, in place, the file of a message stored before peers' descriptions were filtered. */
export function fixFileMeta(message: Message): Message {
  const file = message.file as Record<string, unknown> | undefined
  if (!isPlain(file)) return message
  if (typeof file['name'] !== 'string') file['name'] = 'file'
  if (typeof file['mime'] !== 'string') file['mime'] = 'application/octet-stream'
  for (const field of ['size', 'w', 'h', 'dur']) {
    if (field in file && !Number.isFinite(file[field])) delete file[field]
  }
  if ('wave' in file && !isWave(file['wave'])) delete file['wave']
  return message
}

const isWave = (value: unknown): boolean => Array.isArray(value) && value.every(Number.isFinite)

/** A peer's description of a file, reduced to plain values. Always a new object, never an error. */
export function safeMeta(value: unknown): Record<string, unknown> {
  if (!isPlain(value)) return {}
  return Object.fromEntries(Object.entries(value).slice(0, 32).flatMap(([key, entry]): [string, unknown][] => {
    if (key === '__proto__') return []
    if (typeof entry === 'string' || typeof entry === 'boolean' || Number.isFinite(entry)) return [[key, entry]]
    if (key === 'wave' && isWave(entry) && (entry as number[]).length <= 4096) return [[key, entry]]
    if (key === 'loc' && isPlain(entry)) {
      const texts = Object.entries(entry).slice(0, 16).filter(([name, text]) => name !== '__proto__' && typeof text === 'string')
      return [[key, Object.fromEntries(texts)]]
    }
    return []
  }))
}

/** Older records hold marks of fetches that were running. */
type StoredMedia = ChannelPostMedia & { blobFail?: unknown; _fetching?: unknown }

export const postsOf = (channel: ChannelRecord): ChannelPost[] => (Array.isArray(channel.posts) ? channel.posts : [])

/** The newest posts, and every older one that is still to be delivered or was lost. As above, a clean list comes back as it is. */
export function sanitizeChanPosts(list: (ChannelPost | null | undefined)[] | undefined): ChannelPost[] {
  const posts = list ?? []
  const recentFrom = posts.length - CHANNEL_POSTS
  const stays = (post: ChannelPost | null | undefined, at: number): post is ChannelPost =>
    !!post && !post.shell && (at >= recentFrom || !!post.pend || !!post.lost)
  const hasStrikes = ({ media }: ChannelPost): boolean =>
    Array.isArray(media) && media.some((entry) => isPlain(entry) && ('blobFail' in entry || '_fetching' in entry))
  if (posts.every((post, at) => stays(post, at) && !hasStrikes(post))) return posts as ChannelPost[]
  return posts.filter(stays).map((post) => (hasStrikes(post) ? { ...post, media: post.media!.map(withoutStrikes) } : post))
}

function withoutStrikes(entry: StoredMedia): ChannelPostMedia {
  if (!isPlain(entry) || (!('blobFail' in entry) && !('_fetching' in entry))) return entry
  const { blobFail: _strikes, _fetching: _mark, ...rest } = entry
  return rest
}
