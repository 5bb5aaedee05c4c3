/**
 * The owner's device is the durable copy of a channel. It keeps the very requests of small posts and of the current picture, so
 * that a relay which lost them gets the same items again.
 */
import { state } from '../state/state.ts'
import type { ChannelArchiveEntry, ChannelOutboxEntry, ChannelRecord } from '../state/types.ts'
import { deleteOnceSaved } from '../store/index.ts'

const ARCH_ITEM_MAX = 4096
const ARCH_MAX_ITEMS = 200
const ARCH_MAX_HEX = 131_072
const ARCH_TOTAL_HEX = 262_144
const AVATAR_MAX_HEX = 65_536

const lengthOf = (entries: readonly ChannelArchiveEntry[] = []): number => entries.reduce((sum, { req = '' }) => sum + req.length, 0)

export function archPush(c: ChannelRecord, { i, req, ts }: ChannelOutboxEntry): void {
  if (!req || req.length > 2 * ARCH_ITEM_MAX) return
  const arch = [...c.arch ?? [], { i, req, ts }]
  while (arch.length > ARCH_MAX_ITEMS || lengthOf(arch) > ARCH_MAX_HEX) arch.shift()
  c.arch = arch
  let total = Object.values(state.channels).reduce((sum, channel) => sum + lengthOf(channel.arch), 0)
  for (const { arch: other } of Object.values(state.channels)) {
    while (total > ARCH_TOTAL_HEX && other?.length) total -= other.shift()!.req?.length ?? 0
  }
}

/** A picture was taken by the relays: its bytes stay for those that lose it. One that was replaced meanwhile is let go. */
export function archAvKeep(c: ChannelRecord, { i, fid, req, ts }: ChannelOutboxEntry): void {
  if (i !== c.avatarIdx) {
    if (fid) void deleteOnceSaved(fid, 'chan-out')
    return
  }
  const before = c.archAv?.fid
  if (fid) c.archAv = { i, fid, ts }
  else if (req && req.length <= AVATAR_MAX_HEX) c.archAv = { i, req, ts }
  else delete c.archAv
  if (before && before !== fid) void deleteOnceSaved(before, 'chan-out')
}
