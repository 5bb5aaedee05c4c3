/** One line that says whether anything goes out, in the list's header. */
import { el } from '../../kit/index.view.ts'
import type { StatusPort } from '../../net/index.ts'

export const statusPort: StatusPort = {
  setStatus(online, text) {
    el('brandBtn')?.classList.toggle('on', online)
    const line = el('netLine')
    if (line) line.textContent = text
  },
  netSummary() {},
  znsStatusClickable() {},
}
