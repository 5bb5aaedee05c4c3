/** All that was written and sent, on this device only: how much room it takes, and how it goes while the account stays. */
import { idbClear } from '../../base/indexed.ts'
import { IDB_ARCH, IDB_FILES } from '../../base/store-names.ts'
import { clearChat } from '../../contacts/index.ts'
import { clearGroupChat } from '../../groups/index.ts'
import { state } from '../../state/state.ts'
import { dropFilesBut, idbStoreBytes, revokeAllBlobs } from '../../store/index.ts'
import { postToTabs, saveAhead, vaultCopy } from '../../vault/index.ts'

export interface StorageStats {
  files: number
  arch: number
  vault: number
  total: number
}

export async function storageStats(): Promise<StorageStats> {
  const [files, arch] = await Promise.all([idbStoreBytes(IDB_FILES(), 'files'), idbStoreBytes(IDB_ARCH(), 'arch')])
  const vault = vaultCopy._lastRecLen
  return { files, arch, vault, total: files + arch + vault }
}

/** Faces belong to the account, and a channel's owner gives its own out again. */
const faces = (): string[] => [
  state.myAvatar?.id,
  ...Object.values(state.contacts).map(({ avBlob }) => avBlob),
  ...Object.values(state.channels).flatMap(({ avatarBlobId, archAv }) => [avatarBlobId, archAv?.fid]),
].filter((id) => id != null)

/** By its one writer. False: something may still lie on the disk. */
export async function wipeAllContent(): Promise<boolean> {
  // Out of memory all at once, so that no save in between holds half of it.
  const archives = Object.keys(state.contacts).map(async (key) => (await clearChat(key, false)).isGone)
  for (const [id, group] of Object.entries(state.groups)) {
    clearGroupChat(id)
    group.draft = ''
  }
  for (const channel of Object.values(state.channels)) Object.assign(channel, { posts: [], unread: 0, draft: '' })
  state.incomingFiles = {}
  revokeAllBlobs()
  // The record before the stores: whenever the page dies, no chat names a file that is gone, and the next start ends the rest.
  const emptied = await saveAhead('content-wiped')
  const cleared = await Promise.all([
    ...archives,
    idbClear(IDB_ARCH(), 'arch').then(({ ok }) => ok),
    dropFilesBut(faces()),
  ])
  // A full disk may have refused the first one, and has room now.
  const saved = emptied || await saveAhead('content-wiped')
  if (saved) postToTabs({ type: 'content-wiped' })
  return saved && cleared.every(Boolean)
}
