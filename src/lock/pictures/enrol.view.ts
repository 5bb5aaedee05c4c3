/** Learning a picture code: the password, eight pictures in an order, twice from memory. And the way back. */
import { toast, uiConfirm } from '../../base/screens.ts'
import { signal } from '../../base/signal.ts'
import { t } from '../../base/text.ts'
import { closeModal, el, make, openModal } from '../../kit/index.view.ts'
import { shuffled } from '../../net/index.ts'
import { hasVault } from '../../vault/index.ts'
import { passwordGate } from '../gate.view.ts'
import { emFinalize } from './attempt.ts'
import { emojiOneShot, pictureGrid } from './grid.view.ts'
import { emojiImages, emojiManifest, type Pictures } from './images.ts'
import { EMOJI_POOL, EMOJI_SECRET, emojiRec, emojiRecClear } from './record.ts'

const ROUNDS = 2

/** A code was set or removed. */
export const picturesChanged = signal<void>()

const body = (): HTMLElement => el('emBody')!
/** A stage that was left by closing the sheet goes nowhere. */
const isOpen = (): boolean => !!el('mEmoji')?.classList.contains('show')

function hint(text: string, kind = 'hint'): HTMLElement {
  return make('p', kind, text)
}

export function openEmojiSetup(): void {
  if (!hasVault()) return toast(t('set.emoji_needpass'))
  const enrolled = emojiRec() !== null
  body().replaceChildren()
  openModal('mEmoji')
  passwordGate(body(), () => void (enrolled ? remove() : choose()))
  body().prepend(...(enrolled ? ['em.gateRemove'] : ['set.emoji_hint', 'em.gate']).map((key) => hint(t(key))))
}

async function remove(): Promise<void> {
  if (!(await uiConfirm(t('set.emoji_remove_confirm'), { danger: true, ok: t('set.emoji_remove') }))) return
  emojiRecClear()
  closeModal('mEmoji')
  toast(t('set.emoji_off'))
  picturesChanged.emit()
}

async function choose(): Promise<void> {
  let ids: string[]
  let pictures: Pictures
  try {
    ids = await emojiManifest()
    pictures = await emojiImages(ids)
  } catch {
    return toast(t('em.manifestFail'))
  }
  if (!isOpen()) return
  let secrets: readonly string[] = []
  const next = make('button', 'btn primary', t('em.next'))
  next.type = 'button'
  next.disabled = true
  next.addEventListener('click', () => {
    const code = [...secrets]
    const decoys = shuffled(ids.filter((id) => !code.includes(id))).slice(0, EMOJI_POOL - EMOJI_SECRET)
    train([...code, ...decoys], code, pictures, ROUNDS)
  })
  const grid = pictureGrid(ids, pictures, (picks) => {
    secrets = picks
    next.disabled = picks.length !== EMOJI_SECRET
  })
  const foot = make('div', 'em-foot')
  foot.append(grid.firstElementChild!, next)
  body().replaceChildren(hint(t('em.pick')), hint(t('em.warn')), grid, foot)
}

function train(pool: readonly string[], secrets: readonly string[], pictures: Pictures, need: number): void {
  const box = make('div')
  body().replaceChildren(hint(t('em.train', { n: ROUNDS + 1 - need })), box)
  el('mEmoji')!.querySelector('.card')!.scrollTo(0, 0)
  emojiOneShot(box, pool, pictures, (picks) => {
    if (!isOpen()) return
    if (picks.join() !== secrets.join()) {
      toast(t('em.bad'))
      return train(pool, secrets, pictures, need)
    }
    if (need === 1) return void finish(pool, secrets)
    toast(t('em.train_ok', { n: ROUNDS + 1 - need }))
    train(pool, secrets, pictures, need - 1)
  })
}

async function finish(pool: readonly string[], secrets: readonly string[]): Promise<void> {
  const refused = await emFinalize(pool, secrets)
  if (refused) return toast(t(refused))
  closeModal('mEmoji')
  toast(t('em.train_done'))
  picturesChanged.emit()
}
