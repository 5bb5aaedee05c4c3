/**
 * From the press to the chat: every photo is made and proven clean before the first leaves, and the editor stays open until
 * each lies on this device. Whatever fails, what was not handed over is still there.
 */
import { messageOf } from '../../base/errors.ts'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { conversation, type PreparedFile } from '../../chats/index.ts'
import { el } from '../../kit/index.view.ts'
import { lockBusy } from '../../lock/index.ts'
import { canvasTampered, imgDimsFromHeader } from '../../media/index.ts'
import { conversationKind, type ConversationKind } from '../../state/keys.ts'
import { state } from '../../state/state.ts'
import type { ConversationKey } from '../../state/types.ts'
import { amSecondary } from '../../vault/index.ts'
import { peBake, peMakeFile, peStripForFile, type ContextKind } from '../edits/bake.ts'
import { peDecode } from '../edits/decode.ts'
import { PE_Q, PE_WORK_LONG } from '../edits/limits.ts'
import { peEdited, peErr, PeError, peRelease, type PeErrorCode, type PePhoto } from '../edits/photo.ts'
import { pe, type PeState } from '../edits/session.ts'
import { changed, current, screen } from './screen.ts'
import { drop, emptied, remove, select } from './strip.view.ts'
import { finishTool } from './tools.view.ts'

export const KINDS: Record<ConversationKind, ContextKind> = { notes: 'saved', person: '1:1', group: 'group', channel: 'channel' }

/** The key of the words that say why nothing can leave now. */
function refusal(to: ConversationKey): string | undefined {
  const kind = conversationKind(to)
  if (amSecondary()) return 'tab.readonly'
  if (state.migrated && kind !== 'notes') return 'sys.migratedSend'
  return conversation(to)?.sendFile ? undefined : 'pe.targetGone'
}

/** False: it was refused, and the person told why. */
async function mayLeave(session: PeState, to: ConversationKey): Promise<boolean> {
  const why = refusal(to)
  if (why) return refuse(session, t(why))
  const chat = conversation(to)!
  return !chat.maySend || (await chat.maySend()) || refuse(session)
}

/** True once all of it is on its way. */
export async function send(asFile = false): Promise<boolean> {
  if (!pe || pe.busy || !pe.photos.length) return false
  const session = pe
  finishTool()
  const to = session.ctx.key
  Object.assign(session, { busy: true, hdNoticed: false, rawNoticed: false, busyI: 0, busyN: session.photos.length })
  if (!(await mayLeave(session, to))) return false
  // Who presses and puts the phone away has sent them: a lock waits until each lies in the chat.
  lockBusy('photos', true)
  try {
    return await sendAll(session, to, asFile)
  } finally {
    lockBusy('photos', false)
  }
}

async function sendAll(session: PeState, to: ConversationKey, asFile: boolean): Promise<boolean> {
  const files: PreparedFile[] = []
  for (const [i, p] of session.photos.entries()) {
    session.busyI = i + 1
    changed.emit()
    try {
      files.push(await prepare(session, p, asFile && !session.photos.some(peEdited), i))
    } catch (error) {
      if (pe !== session) return false
      const code = error instanceof PeError ? error.code : 'bakeFail'
      const isUnreadable = code === 'undecodable' || code === 'tooBig'
      refuse(session, isUnreadable ? undefined : wordsFor(code, error, p, i))
      if (isUnreadable) drop(p, code)
      else select(i)
      return false
    }
    if (pe !== session) return false
  }
  if (!(await handOver(session, to, files))) return false
  emptied.close()
  return true
}

/** Without words where whoever refused has said why. */
function refuse(session: PeState, why?: string): false {
  session.busy = false
  changed.emit()
  if (why) toast(why)
  return false
}

function wordsFor(code: PeErrorCode, error: unknown, { name }: PePhoto, i: number): string {
  if (canvasTampered()) return t('pe.spoilt')
  if (code === 'bakeFail') console.warn('Zelna: a photo was not prepared:', messageOf(error))
  return t(`pe.${code}`, { name, i: i + 1 })
}

export async function prepare(session: PeState, p: PePhoto, asFile: boolean, i: number): Promise<PreparedFile> {
  if (p === current() && screen.loading) await screen.loading
  const largest = conversation(session.ctx.key)?.fileMax ?? Infinity
  try {
    if (!p.W) await peDecode(p, PE_WORK_LONG)
    // Where the browser gives back other pixels than were drawn, only the photo's own can leave.
    const source = asFile || canvasTampered() ? await peStripForFile(p, session.ctx.kind, session, largest) : undefined
    const { bytes, kind } = source ?? {
      bytes: await peBake(p, PE_Q[asFile ? 'hd' : session.quality], session.ctx.kind, session, largest), kind: 'jpeg' as const,
    }
    const size = imgDimsFromHeader(bytes)
    if (!size) throw peErr('bakeFail')
    const file = peMakeFile(bytes, kind, i)
    return { bytes: file, name: file.name, mime: file.type, w: size.w, h: size.h, own: true }
  } finally {
    if (p !== current()) peRelease(p)
  }
}

/** Preparing takes seconds, in which another tab may have begun to write, or the chat have gone: hence asked anew each time. */
async function handOver(session: PeState, to: ConversationKey, files: readonly PreparedFile[]): Promise<boolean> {
  const batch = screen.batch!
  if (!(await mayLeave(session, to))) return false
  const caption = el<HTMLTextAreaElement>('peCaption')!.value.trim()
  const together = conversation(to)?.sendTogether
  if (together) {
    const along = batch.along()
    const went = await attempt(() => together(caption, [...files, ...along]))
    if (!went) return refuse(session, went === undefined ? t('chan.postSendFail') : undefined)
    batch.sent(session.caption0, along)
    return true
  }
  if (caption) await attempt(() => conversation(to)?.send?.({ text: caption, beside: batch, taken() {} }))
  for (const [i, file] of files.entries()) {
    const lost = refusal(to)
    if (lost) {
      refuse(session, t(lost))
      // What has left must not leave again with the next press.
      for (let left = 0; left < i; left++) remove(0)
      batch.sent(session.caption0, [])
      session.caption = session.caption0 = el<HTMLTextAreaElement>('peCaption')!.value = ''
      return false
    }
    // False: it stays in the chat as a failed message that can be sent again.
    await attempt(() => conversation(to)!.sendFile!({ ...file, seconds: batch.seconds }))
  }
  batch.sent(session.caption0, [])
  return true
}

/** Whatever breaks in one step, the others go on, and the editor does not stay locked. */
async function attempt<T>(step: () => T): Promise<Awaited<T> | undefined> {
  try {
    return await step()
  } catch (error) {
    console.warn('Zelna: photos were not handed over:', messageOf(error))
    return undefined
  }
}
