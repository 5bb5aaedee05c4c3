/** The pane while no chat is open. */
import { el, showText } from '../../kit/index.view.ts'
import { listed } from '../list/order.ts'

/** Who has no chat yet is not asked to pick one. */
export function paintNoChat(): void {
  const kind = listed().active.length ? 'empty' : 'first'
  for (const part of ['Title', 'Body']) {
    const line = el(`chatEmpty${part}`)
    if (line) showText(line, `chat.${kind}${part}`)
  }
}
