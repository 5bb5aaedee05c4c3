/**
 * Relays may lose what they hold. The owner gives it to them again, the very same bytes: by hand for all relays, and by itself
 * for one that the owner's own polls found wanting.
 */
import { markDirty, toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { depositAll, orderedRelays, type RelayEntry } from '../net/index.ts'
import { state } from '../state/state.ts'
import type { ChannelRecord, Hex } from '../state/types.ts'
import { deleteOnceSaved } from '../store/index.ts'
import { amSecondary, save } from '../vault/index.ts'
import { avRepublish, type Republished } from './avatar.ts'
import { bytesOf, flushChannelOutbox, OUTQ_INLINE_HARD } from './outbox.ts'
import { chPubLock, ensureOwnerSynced, nextIndex } from './owner.ts'
import { askRelay, readyRelays, type Answer } from './pages.ts'
import { blobRange } from './ranges.ts'

const MANUAL = { pages: 64, deposits: 500 }
const AUTO = { pages: 4, deposits: 8 }
const HEAL_AUTO_MIN_MS = 600_000
const HEAL_FAIL_STOP = 3
/** Relays keep at least the newest 16384 items: a picture this far back is about to go. */
const AV_FLOOR_SLACK = 16_384 - 1024
const AV_REPUB_MIN_MS = 86_400_000

export interface HealResult {
  restored: number
  relays: number
  mediaGone: number
  /** Posts that no relay has, and that cannot be given back as they were. */
  gone: number
  leftover: number
  avatar: 'none' | 'reseeded' | 'unknown' | Republished
}

/** By relay: what it last answered to the owner's own poll, and when it was last given something. */
const heads = new Map<Hex, Map<string, { hasFeed: boolean; headI: number }>>()
const attempts = new Map<string, number>()
const healing = new Set<Hex>()
/** What the last run did, said in the channel itself. */
export const healNotes = new Map<Hex, string>()

export function noteHeads(c: ChannelRecord, answers: readonly Answer[]): void {
  const facts = heads.get(c.id) ?? new Map<string, { hasFeed: boolean; headI: number }>()
  heads.set(c.id, facts)
  for (const { relay, items, head } of answers) facts.set(relay.url, { hasFeed: !!head || items.length > 0, headI: head?.i ?? -1 })
}

/** Which of these places the relay lacks, as far as it was asked. Nothing when it did not answer. */
async function missingAt(relay: RelayEntry, c: ChannelRecord, wanted: readonly number[], pages: number): Promise<number[] | undefined> {
  const there = new Set<number>()
  let since = wanted[0]
  let asked = -1
  for (let page = 0; page < pages && since !== undefined; page++) {
    const answer = await askRelay(relay, c, since)
    if (!answer) return undefined
    for (const { i } of answer.items) there.add(i)
    asked = answer.items.at(-1)?.i ?? Infinity
    // Straight to the next post: what lies between are pieces of media.
    since = wanted.find((i) => i > asked)
  }
  return wanted.filter((i) => i <= asked && !there.has(i))
}

async function keptAvatar(c: ChannelRecord): Promise<Uint8Array | undefined> {
  if (!c.archAv || c.archAv.i !== c.avatarIdx) return undefined
  const bytes = await bytesOf(c.archAv)
  return typeof bytes !== 'string' && bytes.length <= OUTQ_INLINE_HARD ? bytes : undefined
}

/** Null when it could not begin. */
export async function healChannelOnRelays(
  c: ChannelRecord, { auto = false, relays }: { auto?: boolean; relays?: readonly RelayEntry[] } = {},
): Promise<HealResult | null> {
  if (!c.owned || c.purge || healing.has(c.id) || amSecondary() || state.migrated) return null
  if (!readyRelays().length) {
    if (!auto) toast(t('ch.resyncFail'))
    return null
  }
  healing.add(c.id)
  try {
    if (!auto) {
      toast(t('chan.restoreRun'))
      await chPubLock(c.id, () => ensureOwnerSynced(c))
    }
    await flushChannelOutbox(c)
    return await heal(c, auto, (relays ?? orderedRelays()).filter((relay) => relay.anonCh.ready()))
  } finally {
    healing.delete(c.id)
    markDirty('chat')
  }
}

async function heal(c: ChannelRecord, auto: boolean, relays: readonly RelayEntry[]): Promise<HealResult> {
  const avatarAt = c.avatarIdx ?? -1
  const avatarWaits = !!c.outq?.some(({ k }) => k === 'a')
  if (c.archAv && c.archAv.i !== avatarAt && !avatarWaits) {
    if (c.archAv.fid) void deleteOnceSaved(c.archAv.fid, 'chan-out')
    delete c.archAv
  }
  const hasAvatar = avatarAt >= 0 && !avatarWaits
  const isLow = hasAvatar && nextIndex(c) - avatarAt > AV_FLOOR_SLACK
  const kept = hasAvatar && !isLow ? await keptAvatar(c) : undefined
  const archive = [...c.arch ?? []].sort((a, b) => a.i - b.i)
  // By itself only what can be given at once is looked for.
  const shown = auto ? [] : c.posts.filter(({ pend, lost }) => !pend && !lost)
  const places = new Set([...archive, ...shown].map(({ i }) => i))
  const wanted = [...places, ...(hasAvatar ? [avatarAt] : [])].sort((a, b) => a - b)
  /** Posts that some relay has by now. */
  const held = new Set<number>()
  const limits = auto ? AUTO : MANUAL

  const result: HealResult = { restored: 0, relays: 0, mediaGone: 0, gone: 0, leftover: 0, avatar: 'none' }
  let left = limits.deposits
  let answered = 0
  let lacksAvatar = 0
  let avatars = 0
  for (const relay of wanted.length ? relays : []) {
    attempts.set(c.id + relay.url, now())
    const missing = await missingAt(relay, c, wanted, limits.pages)
    if (!missing) continue
    answered++
    for (const i of places) if (!missing.includes(i)) held.add(i)
    if (missing.includes(avatarAt)) lacksAvatar++
    let failures = 0
    let posts = 0
    for (const i of missing) {
      const isAvatar = i === avatarAt
      const bytes = isAvatar ? kept : await archived(i)
      // A picture that was replaced meanwhile is never given out again.
      if (!bytes || typeof bytes === 'string' || (isAvatar && c.avatarIdx !== avatarAt)) continue
      if (left <= 0 || failures >= HEAL_FAIL_STOP) {
        result.leftover++
        continue
      }
      left--
      if (!(await depositAll('anonCh', bytes, relay).catch(() => false))) {
        failures++
        result.leftover++
        continue
      }
      failures = 0
      if (isAvatar) avatars++
      else posts++
      held.add(i)
    }
    if (posts) result.relays++
    result.restored += posts
  }
  if (answered) for (const post of shown) {
    if (held.has(post.i) || (await archived(post.i)) instanceof Uint8Array) delete post.gone
    else post.gone = 1
  }
  result.gone = c.posts.filter(({ gone }) => gone).length
  if (!auto) await markLostMedia(c)
  result.mediaGone = c.posts.filter(({ mediaGone }) => mediaGone).length
  if (hasAvatar) result.avatar = await healAvatar()
  Object.assign(c, { healHint: result.leftover ? now() : 0, healAt: now() })
  save('chan-heal')
  say(c, result, auto, answered > 0 || !wanted.length)
  return result

  async function archived(i: number): Promise<Uint8Array | string | undefined> {
    const entry = archive.find((one) => one.i === i)
    return entry && bytesOf(entry)
  }

  async function healAvatar(): Promise<HealResult['avatar']> {
    if (c.avatarIdx !== avatarAt) return 'ok'
    if (isLow || (!kept && lacksAvatar)) {
      return auto && now() - (c.avRepubAt ?? 0) < AV_REPUB_MIN_MS ? 'deferred' : avRepublish(c, avatarAt)
    }
    if (avatars) return 'reseeded'
    return lacksAvatar ? 'deferred' : answered ? 'ok' : 'unknown'
  }
}

/** Only where every relay in reach was asked for the first piece, and each said that it lacks it. */
async function markLostMedia(c: ChannelRecord): Promise<void> {
  for (const post of c.posts) {
    if (post.pend || post.lost) continue
    for (const { ref } of post.media) {
      const range = blobRange(ref)
      if (range) await lookFor(range.start, post)
    }
  }
  async function lookFor(start: number, post: ChannelRecord['posts'][number]): Promise<void> {
    let silent = false
    for (const relay of readyRelays()) {
      const answer = await askRelay(relay, c, start)
      if (!answer) silent = true
      else if (answer.items[0]?.i === start) return void delete post.mediaGone
    }
    if (!silent) post.mediaGone = 1
  }
}

function say(c: ChannelRecord, { restored, relays, avatar, leftover, mediaGone, gone }: HealResult, auto: boolean, answered: boolean): void {
  const { id, outq } = c
  const done = restored ? t('chan.restoreDone', { n: restored, m: relays }) : undefined
  if (auto) {
    if (done) healNotes.set(id, done)
    return
  }
  const words: Partial<Record<HealResult['avatar'], string>> = {
    reseeded: 'chan.avatarRestored', republished: 'chan.avatarRepub', missing: 'chan.avatarRepick', deferred: 'ch.resyncFail', unknown: 'ch.resyncFail',
  }
  const notes = [...(done ? [done] : []), ...(gone ? [t('chan.restoreGone', { n: gone })] : []), ...(words[avatar] ? [t(words[avatar])] : [])]
  // What still waits to go out no relay can hold.
  const waits = outq?.some(({ k }) => k === 'a') ? 'chan.avatarQueued' : outq?.length ? 'chan.postSavedLocal' : undefined
  if (!notes.length) notes.push(t(waits ?? (answered && !leftover ? 'chan.restoreNone' : 'ch.resyncFail')))
  healNotes.set(id, notes[0]!)
  for (const note of new Set(notes)) toast(note)
  if (mediaGone) toast(t('chan.restoreMediaLost', { k: mediaGone }))
}

/** One relay a round, and each at most once in ten minutes. */
export async function healAutoTick(c: ChannelRecord): Promise<void> {
  const facts = heads.get(c.id)
  const avatarAt = c.avatarIdx ?? -1
  if (!facts || (!c.arch?.length && avatarAt < 0)) return
  const next = nextIndex(c)
  const avatarWaits = c.outq?.some(({ k }) => k === 'a')
  if (avatarAt >= 0 && next - avatarAt > AV_FLOOR_SLACK && !avatarWaits && now() - (c.avRepubAt ?? 0) >= AV_REPUB_MIN_MS) {
    await avRepublish(c, avatarAt).catch(() => {})
  }
  const wanting = orderedRelays().find((relay) => {
    const fact = facts.get(relay.url)
    return relay.anonCh.ready() && fact && (!fact.hasFeed || fact.headI < next - 1)
      && now() - (attempts.get(c.id + relay.url) ?? 0) >= HEAL_AUTO_MIN_MS
  })
  if (wanting) await healChannelOnRelays(c, { auto: true, relays: [wanting] })
}
