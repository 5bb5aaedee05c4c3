/**
 * The one way in for what is attached, pasted or dropped. Photos are looked at in the editor first; every other file is made
 * ready, which takes out what a camera wrote into it. All go to the conversation that was open at the press.
 */
import { markDirty, toast, uiConfirm } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { conversation, shownConversation, type Conversation, type PreparedFile } from '../../../chats/index.ts'
import { prepareFile } from '../../../files/index.ts'
import { lockWhile } from '../../../lock/index.ts'
import { isPhoto, type PhotoEditor } from '../../../photos/index.ts'
import { addMessage } from '../../../store/index.ts'
import { mayChange, save } from '../../../vault/index.ts'
import { armedForward } from '../forward/forward.ts'
import type { Composer } from '../composer/send.ts'
import { chPending, putBeside, takeAway } from './waiting.ts'

let editPhotos: PhotoEditor | undefined
export const plugPhotoEditor = (editor: PhotoEditor): void => void (editPhotos = editor)

/** What was picked first leaves first, however long it takes to make it ready. */
let before: Promise<unknown> = Promise.resolve()

/** `bySlip`: a drop or a paste by accident must not send a document. */
export async function attachFiles(files: readonly File[], composer: Composer, bySlip = false): Promise<void> {
  const chat = shownConversation()
  if (!files.length || !chat?.sendFile) return
  if (!mayChange()) return
  const arePhotos = await Promise.all(files.map(async (file) => !!editPhotos && (await isPhoto(file))))
  const photos = files.filter((_, i) => arePhotos[i])
  let others = files.filter((_, i) => !arePhotos[i])
  if (others.length && bySlip && !chat.sendTogether) {
    if (!(await uiConfirm(t('pe.dropConfirm', { n: others.length }), { ok: t('common.send') }))) others = []
    if (shownConversation()?.key !== chat.key) return
  }
  if (!photos.length && !others.length) return
  if (chat.maySend && !(await chat.maySend())) return
  // Until a copy of the last one lies on this device, a lock would lose it without a word.
  const mine = lockWhile('attach', () => before.then(() => sendAll(others, chat, composer.sent)))
  before = mine.catch(() => {})
  if (photos.length) await openEditor(photos, chat, composer)
  await mine
}

/** What stands in the composer becomes the caption, unless it belongs to something that is being passed on. */
async function openEditor(photos: readonly File[], { key }: Conversation, composer: Composer): Promise<void> {
  const draft = armedForward() ? '' : composer.text()
  await editPhotos!(photos, {
    to: key, draft,
    along: () => (shownConversation()?.key === key ? chPending : []),
    sent(taken, along) {
      if (taken && composer.text() === taken) composer.clear()
      takeAway(along)
      composer.sent()
    },
  })
}

async function sendAll(files: readonly File[], chat: Conversation, sent: () => void): Promise<void> {
  for (const file of files) {
    const prepared = await prepareFile(file)
    if (prepared === 'unreadable') toast(t('sys.fileUnreadable'))
    else if (!('msg' in prepared)) await hand(prepared, chat, sent)
    // Notes to oneself leave no device: there it may stay as it is.
    else if (chat.isOwn) await hand(plain(file), chat, sent)
    else refused(prepared.msg, chat)
  }
}

const plain = (file: File): PreparedFile => ({ bytes: file, name: file.name, mime: file.type || 'application/octet-stream' })

/** The notice goes; whoever looks later finds in the conversation why the file is not there. */
function refused(why: string, { key, contact }: Conversation): void {
  toast(why)
  if (!contact) return
  addMessage(key, 'sys', why)
  save('refused')
  markDirty('chat')
}

/** The record behind a conversation may have been replaced while the file was made ready. */
async function hand(file: PreparedFile, chat: Conversation, sent: () => void): Promise<void> {
  if (chat.sendTogether) return putBeside(file, chat)
  if (await conversation(chat.key)?.sendFile?.(file)) sent()
}
