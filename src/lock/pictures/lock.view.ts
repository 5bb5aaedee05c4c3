/** The unlock screen of an account with a picture code. */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { withTimeout } from '../../base/time.ts'
import { el } from '../../kit/index.view.ts'
import { keys, NOT_TRIED, type InnerText, type StoredRecord } from '../../vault/index.ts'
import { tryPictures } from './attempt.ts'
import { emojiOneShot } from './grid.view.ts'
import { emojiImages, type Pictures } from './images.ts'
import { emojiFailRec, emojiRec, emojiWait, mendOldRecord, type EmojiRecord } from './record.ts'

const LOOK_MS = 500
/** A server that takes the call and says nothing must not close the account. */
const PICTURES_MS = 4000

export interface PictureLock {
  vault: StoredRecord
  opened(inner: InnerText): void
  /** From here on the password alone; the note says why. */
  toPassword(note: string): void
}

/** False: there is none to begin with, or it is closed. */
export function startEmojiLock(lock: PictureLock): boolean {
  mendOldRecord()
  const record = emojiRec()
  if (!record || emojiFailRec().elocked) return false
  // Its key can't be made again, so nobody should be told that they missed.
  if (record.devBound && !keys.deviceSecret) {
    lock.toPassword(t('em.lockedNote'))
    return true
  }
  void ask(record, lock)
  return true
}

async function ask(record: EmojiRecord, lock: PictureLock): Promise<void> {
  const screen = el('mUnlock')!
  const box = el('emBox')!
  const wait = el('emWait')!
  const toPass = el('emToPass')!
  let timer: ReturnType<typeof setTimeout> | undefined
  let stop = (): void => {}

  const leave = (note = ''): void => {
    clearTimeout(timer)
    stop()
    box.replaceChildren()
    screen.classList.remove('pictures', 'working')
    lock.toPassword(note)
  }
  screen.classList.add('pictures')
  toPass.addEventListener('click', () => leave())
  let pictures: Pictures
  try {
    pictures = await withTimeout(emojiImages(record.pool), PICTURES_MS)
  } catch {
    return leave(t('em.manifestFail'))
  }

  const turn = (): void => {
    const left = emojiWait()
    toPass.hidden = wait.hidden = !left
    if (!left) {
      stop = emojiOneShot(box, record.pool, pictures, (picks) => void judge(picks))
      return
    }
    wait.textContent = t('em.wait', { n: Math.ceil(left / 1000) })
    box.replaceChildren()
    timer = setTimeout(turn, LOOK_MS)
  }
  const judge = async (picks: string[]): Promise<void> => {
    screen.classList.add('working')
    const outcome = await tryPictures(picks, record, lock.vault)
    screen.classList.remove('working')
    switch (outcome.kind) {
      case 'open': return lock.opened(outcome.inner)
      case 'closed': return leave(t('em.lockedNote'))
      case 'stale': return leave(t('em.staleNote'))
      case 'ks-error': return leave(t(outcome.code === 'busy' ? 'ks.busyShort' : 'ks.lostFirst'))
      case 'no-memory':
      case 'wrong':
        toast(t(outcome.kind === 'wrong' ? 'em.bad' : NOT_TRIED[outcome.kind]))
        return turn()
      default: return outcome satisfies never
    }
  }
  turn()
}
