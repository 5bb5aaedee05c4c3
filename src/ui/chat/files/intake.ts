/**
 * The one way in for what is attached, pasted or dropped. Photos are looked at in the editor first; every other file has its
 * message at the press. All go to the conversation that was open then.
 */
import { toast, uiConfirm } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { shownConversation, type Conversation } from '../../../chats/index.ts'
import { prepareFile } from '../../../files/index.ts'
import { lockWhile } from '../../../lock/index.ts'
import { isPhoto, type PhotoEditor } from '../../../photos/index.ts'
import { say } from '../../../state/notes.ts'
import { mayChange } from '../../../vault/index.ts'
import { armedForward } from '../forward/forward.ts'
import { tookText, type Composer } from '../composer/send.ts'
import { chPending, putBeside, takeAway } from './waiting.ts'
import { view } from '../view.ts'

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
  const mine = lockWhile('attach', async () => {
    if (chat.sendPicked) await Promise.all(others.map(async (file) => (await chat.sendPicked!(file)) && composer.sent()))
    else await (before = before.then(() => prepareBeside(others, chat)).catch(() => {}))
  })
  if (photos.length) await openEditor(photos, chat, composer)
  await mine
}

/** What stands in the composer becomes the caption, unless it belongs to something that is being passed on. */
async function openEditor(photos: readonly File[], { key }: Conversation, composer: Composer): Promise<void> {
  const draft = armedForward() ? '' : composer.text()
  await editPhotos!(photos, {
    // Armed for them: a notice may lead to another chat before they leave.
    to: key, draft, seconds: view.armedViewTtl,
    along: () => (shownConversation()?.key === key ? chPending : []),
    sent(taken, along) {
      if (taken) tookText(composer, key, taken)
      takeAway(along)
      if (shownConversation()?.key !== key) return
      view.armedViewTtl = 0
      composer.sent()
    },
  })
}

/** Where words and files are one message they wait for the words, ready to leave. */
async function prepareBeside(files: readonly File[], chat: Conversation): Promise<void> {
  for (const file of files) {
    const prepared = await prepareFile(file)
    if (prepared === 'unreadable') toast(t('sys.fileUnreadable'))
    else if ('why' in prepared) toast(say(prepared.why))
    else putBeside(prepared, chat)
  }
}
