/**
 * Deletes what nothing names any more: messages, posts and pictures go by many roads that never look at their files. In doubt
 * everything stays for the next run.
 */
import { DAY_MS, now } from '../../base/time.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import type { ChannelRecord, Message } from '../../state/types.ts'
import { may } from '../../vault/index.ts'
import { archEach, archiveThinned } from '../archive.ts'
import { ports } from '../ports.ts'
import { namesApart } from './apart.ts'
import { deleteRecords } from './delete.ts'
import { ownerOf } from './ids.ts'
import { activeDownloads, restoring } from './in-flight.ts'
import { idbKeysPrefix } from './records.ts'

/** While nothing can be saved, the record on the disk still names what memory has let go. */
const mayCollect = (): boolean => run._stateLoaded && may('collect') && restoring._blobRestoring === 0

/**
 * What the archive named when it was last read: opening a year of messages every few minutes costs a phone its battery. New
 * ones came from the record, which was asked before; it counts no more once something went.
 */
let archived: Set<string> | undefined
let thinned = 0
archiveThinned.on(() => {
  thinned++
  archived = undefined
})

let collecting: Promise<void> | undefined

/** A run under way is shared: it may have missed what was just let go, and the next one finds it. */
export function gcFiles(): Promise<void> {
  return collecting ??= collect().finally(() => (collecting = undefined))
}

async function collect(): Promise<void> {
  if (!mayCollect()) return
  // The list comes first: what is stored later is not on it.
  const stored = await idbKeysPrefix('')
  if (!stored?.length) return
  const named = new Set<string>()
  // Before the archive is read, for a message may move there meanwhile.
  nameAll(named)
  const unnamed = (): string[] => stored.filter((key) => !named.has(ownerOf(key)) && !activeDownloads.has(ownerOf(key)))
  if (unnamed().every((key) => archived?.has(ownerOf(key)))) return
  if (state.fileKey) {
    const found = new Set<string>()
    const before = thinned
    if (!(await archEach((message) => nameOfMessage(found, message)))) return
    archived = before === thinned ? found : undefined
    for (const id of found) named.add(id)
  }
  // From here on nothing is awaited: nobody can name a file between the last look and the deletion.
  if (!mayCollect()) return
  nameAll(named)
  const gone = unnamed()
  if (gone.length) await deleteRecords(gone)
}

function nameAll(named: Set<string>): void {
  for (const { messages, _older } of Object.values(state.contacts)) {
    for (const message of [...messages, ...(_older ?? [])]) nameOfMessage(named, message)
  }
  for (const { messages } of Object.values(state.groups)) for (const message of messages) nameOfMessage(named, message)
  for (const channel of Object.values(state.channels)) nameOfChannel(named, channel)
  for (const transfer of Object.keys(state.incomingFiles)) named.add(`xfer:${transfer}`)
  const pictures = [state.myAvatar?.id, ...Object.values(state.contacts).map(({ avBlob }) => avBlob)]
  for (const id of [...pictures, ...namesApart(), ...ports.heldRecords()]) if (id) named.add(id)
  // Its owner names it: from now on it lives and goes with that one.
  for (const id of activeDownloads.keys()) if (named.has(id)) activeDownloads.delete(id)
}

/** No relay keeps a file longer. */
const ON_RELAYS_MS = 98 * DAY_MS

function nameOfMessage(named: Set<string>, { who, ts, file, media, loc }: Message): void {
  if (file?.id) named.add(file.id)
  // By its keys an own file can still be erased from the relays.
  if (who === 'me' && file?.f2 && now() - ts < ON_RELAYS_MS) named.add(`f2o:${String(file.f2)}`)
  for (const { blobId } of media ?? []) if (blobId) named.add(blobId)
  // What has come of a download stays until the file is whole.
  if (loc?.['fm']) named.add(`xfer:${String(loc['id'])}`)
}

function nameOfChannel(named: Set<string>, { avatarBlobId, arch, archAv, outq = [], posts = [] }: ChannelRecord): void {
  const media = posts.flatMap((post) => post.media ?? [])
  for (const id of [avatarBlobId, archAv?.fid, ...[...outq, ...arch ?? []].map(({ fid }) => fid), ...media.map(({ blobId }) => blobId)]) {
    if (id) named.add(id)
  }
}
