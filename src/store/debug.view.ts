/** The history of chats and the file store, for a script: filled, emptied and measured. */
import { markDirty } from '../base/screens.ts'
import { isLanguage, LANG, spoken, useLanguage } from '../base/text.ts'
import { mid, now, sleep } from '../base/time.ts'
import { fetchWords } from '../kit/index.view.ts'
import { state } from '../state/state.ts'
import type { Contact, Message, PeerKey } from '../state/types.ts'
import { saveNow } from '../vault/index.ts'
import { gcFiles } from './files/collect.ts'
import { idbDelFile } from './files/delete.ts'
import { newChunkedId } from './files/ids.ts'
import { activeDownloads, restoring } from './files/in-flight.ts'
import { fileNames, loadFileBytes, storeChunk, storeFile } from './files/stored.ts'
import { collectFileBlobs, restoreFileBlobs } from './files/whole-store.ts'
import { archiveOverflow, archiveSweep, LIVE_N, RECENT_CAP } from './history.ts'
import { pruneForQuota } from './prune.ts'
import { dateSepLabel } from './times.ts'

/** Without a key: whose chat is open. */
const held = (key: PeerKey | null = state.selected): [PeerKey, Contact] | undefined =>
  (key !== null && Object.hasOwn(state.contacts, key) ? [key, state.contacts[key]!] : undefined)

/**
 * Questions that leave the account's data as it is; what writes to the store or to chats is in
 * `driven`.
 */
export const open = {
  bkRestoring: () => restoring._blobRestoring > 0,
  liveN: () => LIVE_N,
  /** In another language, whose words are fetched for it. */
  async dateSep(time: number, language?: string, at?: number): Promise<string> {
    // Stays undefined for a missing, unknown or already current language; the label then comes out
    // in the present one.
    const words = language && isLanguage(language) && language !== LANG ? await fetchWords(language, true) : undefined
    const before = [LANG, spoken] as const
    if (words) useLanguage(language!, words)
    // Nothing is awaited between the switch and the way back, so no other code runs in the
    // borrowed language, and `finally` restores it even if the label throws.
    try {
      return dateSepLabel(time, at)
    } finally {
      useLanguage(...before)
    }
  },
}

export const driven = {
  gc: gcFiles,
  // The loop has no body: pruning happens while the generator is drained, and only then is the
  // result saved.
  async chPruneForTest(strict = false): Promise<true> {
    for await (const _ of pruneForQuota(strict));
    saveNow('debug')
    return true
  },
  // Gives the length of the live list after archiving, which may differ from `n`; 0 if there is no
  // such chat.
  async seedMessages(key: PeerKey | undefined, n: number): Promise<number> {
    const [k, c] = held(key) ?? []
    if (!c) return 0
    const from = now()
    for (let i = 0; i < n; i++) {
      // Senders alternate, and times rise by 1 ms from one start, so no two seeds share a time and
      // their order is plain.
      const m: Message = { who: i % 2 ? 'me' : 'them', text: `seed ${i}`, ts: from + i, id: mid() }
      c.messages.push(m)
    }
    // Awaited, so that the save and the returned count come after the overflow has been dealt
    // with.
    await archiveOverflow(c, k!, RECENT_CAP)
    saveNow('debug')
    markDirty('chat', 'contacts')
    return c.messages.length
  },
  // Null means no such chat; a chat that has no archive fields yet reports 0, null and 0 for them.
  archInfo(key?: PeerKey) {
    const [, c] = held(key) ?? []
    return c ? { live: c.messages.length, archSeq: c.archSeq ?? 0, cursor: c._archCursor ?? null, older: c._older?.length ?? 0 } : null
  },
  archiveSweep,

  // Takes one small file through collecting, deleting and restoring. `gone` is read before the
  // restore, otherwise `back` could be true merely because the delete had done nothing.
  async blobMigTest() {
    const id = await storeFile(Uint8Array.of(1, 2, 3, 4, 5, 6, 7, 8))
    if (!id) return null
    const collected = await collectFileBlobs()
    await idbDelFile(id)
    const gone = !(await loadFileBytes(id))
    await restoreFileBlobs(collected)
    return { collected: collected.length, hadId: collected.some((record) => record.id === id), gone, back: !!(await loadFileBytes(id)) }
  },
  /** What is being downloaded has no message yet that names it. */
  async gcRaceTest() {
    // Two files that no message names: the first is entered as a download, the second is not, and
    // that difference alone should decide which one survives.
    const [live, orphan] = [newChunkedId(), `${newChunkedId()}0`]
    activeDownloads.set(live, 3)
    for (const at of [0, 1, 2]) await storeChunk(live, at, Uint8Array.of(at + 1, at + 1, at + 1))
    await storeChunk(orphan, 0, Uint8Array.of(9, 9, 9))
    activeDownloads.delete(orphan)
    await gcFiles()
    // Leaves time for deletions that may still be running after the collection before the names
    // are read.
    await sleep(250)
    const there = await fileNames()
    const done = { liveSurvived: !!there?.has(`${live}:c0`) && there.has(`${live}:c2`), orphanReclaimed: !there?.has(`${orphan}:c0`) }
    await idbDelFile(live)
    return done
  },
}
