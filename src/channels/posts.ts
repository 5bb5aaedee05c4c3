/** The posts that this device keeps of a channel, in the order of its row. */
import type { ChannelPost, ChannelRecord } from '../state/types.ts'

const KEPT = 500

/** False: it is there already. Two pages may be taken in at the same time. */
export function addPost(c: ChannelRecord, post: ChannelPost): boolean {
  if (c.posts.some(({ i }) => i === post.i)) return false
  const behind = c.posts.findIndex(({ i }) => i > post.i)
  if (behind < 0) {
    c.posts.push(post)
  } else {
    // What comes late was not written later than what follows it.
    if (!post.late) post.ts = Math.min(post.ts, c.posts[behind]!.ts)
    if (c.posts[behind]!.late) post.late = 1
    c.posts.splice(behind, 0, post)
  }
  return true
}

/** Whether something that is read stands there; all else is a piece of a file. */
export const isRead = (c: ChannelRecord, i: number): boolean => c.avatarIdx === i || c.posts.some((post) => post.i === i)

/** It would be let go of at once. */
export const isBeyondKept = (c: ChannelRecord, i: number): boolean => c.posts.length >= KEPT && i < c.posts[0]!.i

/** The newest ones, and whatever the owner still has to deliver. */
export function capPosts(c: ChannelRecord): void {
  const recentFrom = c.posts.length - KEPT
  if (recentFrom > 0) c.posts = c.posts.filter((post, at) => at >= recentFrom || post.pend || post.lost)
}
