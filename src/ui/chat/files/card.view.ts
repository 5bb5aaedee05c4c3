/** A file as a line with its name, what becomes of it, and one button. */
import { markDirty } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { bubbleOf } from '../../../chats/index.view.ts'
import { cancelFetch, comesByItself, fetchFile, fileMoved, fileState, type FileState } from '../../../files/index.ts'
import { iconButton, iconNode, make, type IconName } from '../../../kit/index.view.ts'
import type { Message } from '../../../state/types.ts'
import { filePreview } from '../bodies/preview.ts'
import { current } from '../log/current.ts'
import { canFetch, statusWords } from './words.ts'

export interface Press {
  icon: IconName
  label: string
  act(m: Message): unknown
}

/** `whenHere`: what the button does with a file that lies on this device. */
export function fileCard(m: Message, look: IconName, whenHere: Press): HTMLElement {
  const state = fileState(m)
  const card = make('div', 'fcard')
  card.dataset.state = state.kind
  const words = make('div', 'words')
  const file = m.file ?? {}
  // A recording's file name says nothing to anybody.
  const name = make('bdi', 'fname', file.voice || file.vnote ? filePreview(file) : file.name || t('prev.file'))
  words.append(name, status(m, state))
  card.append(iconNode(look), words)
  // What comes by itself is small: a press on its card wants to see it, and must not stop it.
  const stoppable = state.kind === 'fetching' && !comesByItself(m)
  const press = state.kind === 'here' ? whenHere : canFetch(state) ? FETCH : stoppable ? STOP : undefined
  if (press) card.append(iconButton(press.icon, press.label, () => void press.act(current(m))))
  return card
}

/** The second tap of a double tap must not stop what the first began. */
const DOUBLE_MS = 600
let pressedAt = -Infinity

const FETCH: Press = {
  icon: 'download', get label() { return t('file.dlBtn') },
  act(m) {
    pressedAt = performance.now()
    return fetchFile(m)
  },
}
const STOP: Press = {
  icon: 'close', get label() { return t('file.stop') }, act: (m) => performance.now() - pressedAt > DOUBLE_MS && cancelFetch(m),
}

/** The line that changes in place. */
export function status(m: Message, state: FileState = fileState(m)): HTMLElement {
  const line = make('span', 'fmeta', statusWords(m, state))
  line.dataset.state = state.kind
  line.style.setProperty('--done', share(state))
  line.classList.toggle('moving', isMoving(state))
  return line
}

export const isMoving = ({ kind }: FileState): boolean => kind === 'sending' || kind === 'fetching'
const share = (state: FileState): string => ('percent' in state ? `${state.percent}%` : '0%')

function refresh(m: Message): void {
  const line = bubbleOf(m.id)?.querySelector<HTMLElement>('.fmeta')
  if (!line) return
  const state = fileState(m)
  // Another button, or a picture in place of the card.
  if (line.dataset.state && line.dataset.state !== state.kind) return markDirty('chat')
  const words = statusWords(m, state)
  if (line.textContent !== words) line.textContent = words
  line.style.setProperty('--done', share(state))
}

export function wireFiles(): void {
  fileMoved.on(refresh)
}

/** What a file waits for changes without any news of the file itself. */
export function tickFiles(messageOf: (bubble: Element) => Message | null): void {
  for (const line of document.querySelectorAll('#log .fmeta.moving')) {
    const m = messageOf(line)
    if (m) refresh(m)
  }
}
