/** A sentence in place of the picture, and what can be done about it. */
import { signal } from '../../base/signal.ts'
import { t } from '../../base/text.ts'
import { iconNode, make, type IconName } from '../../kit/index.view.ts'
import { canSave } from '../../media/index.view.ts'
import { isMissing } from '../verdicts.ts'
import { vidSaveSrc } from '../save.view.ts'
import { vidLbCtr } from './bar.view.ts'
import { vidElUnload } from './element.view.ts'
import { idleOver } from './idle.view.ts'
import { vidMediaSession } from './lock-screen.view.ts'
import { flag, focusOn, type Load } from './state.view.ts'

export interface CardLook {
  /** Smaller, below. */
  note?: string
  retry?: boolean
  save?: boolean
  /** Whatever was foretold may be wrong. */
  tryAnyway?: boolean
}

/** True: anyway, whatever was foretold. */
export const retryAsked = signal<boolean>()

export function vidLbMsg(load: Load, text: string, { note, retry, save, tryAnyway }: CardLook = {}): void {
  if (load.isOver) return
  const { card } = load.parts
  vidElUnload()
  vidMediaSession(false)
  vidLbCtr('')
  const actions = make('div', 'vacts')
  if (retry) actions.append(action('refresh', t('vid.retry'), () => retryAsked.emit(false)))
  if (save && canSave() && load.src.fid() && !isMissing(load.src.fid())) actions.append(action('download', t('common.save'), () => void vidSaveSrc(load.src)))
  const anyway = make('button', 'vanyway', t('vid.tryAnyway'))
  anyway.type = 'button'
  anyway.addEventListener('click', () => retryAsked.emit(true))
  card.replaceChildren(
    make('p', '', text), ...(note ? [make('small', '', note)] : []), ...(actions.childElementCount ? [actions] : []),
    ...(tryAnyway ? [anyway] : []),
  )
  flag('vready', false)
  flag('vplaying', false)
  idleOver()
  flag('vmsg', true)
  const first = card.querySelector('button')
  // The control that had it is hidden now: a key must not reach the page behind.
  const at = document.activeElement
  if (first && (!at?.closest('.lightbox') || at.closest('.vbar, .vcentre') || at.matches('.lightbox'))) focusOn(first)
}

function action(name: IconName, label: string, press: () => void): HTMLElement {
  const button = make('button', 'btn')
  button.type = 'button'
  button.append(iconNode(name), label)
  button.addEventListener('click', press)
  return button
}
