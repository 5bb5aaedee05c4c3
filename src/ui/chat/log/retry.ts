/** Sending a failed message again, into the bubble it already has. */
import { messageOf } from '../../../base/errors.ts'
import { markDirty, toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { sleep } from '../../../base/time.ts'
import { bodyOf, conversations, type Conversation } from '../../../chats/index.ts'
import { fcBackoffClear } from '../../../messaging/index.ts'
import type { Message } from '../../../state/types.ts'
import { fateOf } from '../../../store/index.ts'
import { mayChange, save } from '../../../vault/index.ts'
import { historyOf, loadedMessages } from './rows.ts'

/** Ids of the retries that run. Never saved: a restart leaves no button spinning. */
export const retryBusy = new Set<string>()
/** One visible turn of the button, also when the outcome is known at once. */
const SPIN_MS = 600

export const hasFailed = (m: Message): boolean => m.who === 'me' && ['stopped', 'missed'].includes(fateOf(m))

/** Something is there that could be sent again. */
export const retryAvail = (m: Message, chat: Conversation): boolean => !!bodyOf(m).deeds?.(m, chat).retry

/** The only way a retry starts. What came of it stands in the chat. */
export async function retryFailed(m: Message): Promise<void> {
  if (!hasFailed(m) || retryBusy.has(m.id)) return
  fcBackoffClear()
  if (!mayChange()) return
  // By the record itself: an equal id could be another chat's.
  const chat = conversations().find((one) => loadedMessages(historyOf(one)).includes(m))
  const again = chat && bodyOf(m).deeds?.(m, chat).retry
  if (!again) {
    toast(t('msg.retryFail'))
    return markDirty('chat')
  }
  retryBusy.add(m.id)
  const began = performance.now()
  markDirty('chat')
  try {
    await again()
  } catch (error) {
    console.warn('Zelna: retry failed', messageOf(error))
  } finally {
    await sleep(SPIN_MS - (performance.now() - began))
    retryBusy.delete(m.id)
    save('retry')
    markDirty('chat', 'contacts')
  }
}
