/**
 * The one way in for what is attached, pasted or dropped. Each file is made ready, which takes out what a camera wrote into it,
 * and goes to the conversation that was open at the press.
 */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { conversation, shownConversation, type Conversation, type PreparedFile } from '../../../chats/index.ts'
import { prepareFile } from '../../../files/index.ts'
import { amSecondary } from '../../../vault/index.ts'

/** Comes between the picked photos and their way. What it gives back goes out; nothing where the person thought better of it. */
export type PhotoEditor = (photos: readonly File[], chat: Conversation) => Promise<readonly PreparedFile[]>
let editPhotos: PhotoEditor | undefined
export const plugPhotoEditor = (editor: PhotoEditor): void => void (editPhotos = editor)

/** What was picked first leaves first, however long it takes to make it ready. */
let before: Promise<unknown> = Promise.resolve()

/** `sent`: one of them is on its way. */
export async function attachFiles(files: readonly File[], sent: () => void): Promise<void> {
  const chat = shownConversation()
  if (!files.length || !chat?.sendFile) return
  if (amSecondary()) return toast(t('tab.readonly'))
  if (chat.maySend && !(await chat.maySend())) return
  const mine = before.then(() => sendAll(files, chat, sent))
  before = mine.catch(() => {})
  await mine
}

async function sendAll(files: readonly File[], chat: Conversation, sent: () => void): Promise<void> {
  const photos = editPhotos ? files.filter(({ type }) => type.startsWith('image/')) : []
  for (const photo of photos.length ? await editPhotos!(photos, chat) : []) await hand(photo, chat, sent)
  for (const file of files) {
    if (photos.includes(file)) continue
    const prepared = await prepareFile(file)
    if (prepared === 'unreadable') toast(t('sys.fileUnreadable'))
    else if ('msg' in prepared) toast(prepared.msg)
    else await hand(prepared, chat, sent)
  }
}

/** The record behind a conversation may have been replaced while the file was made ready. */
async function hand(file: PreparedFile, { key }: Conversation, sent: () => void): Promise<void> {
  if (await conversation(key)?.sendFile?.(file)) sent()
}
