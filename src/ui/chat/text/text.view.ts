/** A message's text on the screen. The chips are no links: one handler of the log opens them, so nothing leads away by itself. */
import { t } from '../../../base/text.ts'
import { iconNode, make } from '../../../kit/index.view.ts'
import { namesState } from '../../../names/index.ts'
import type { Contact, Message } from '../../../state/types.ts'
import { messageParts, type Part } from './parts.ts'
import { webLabel } from './web-link.ts'

export function renderMsgText(m: Pick<Message, 'text'>, c?: Pick<Contact, 'bot'>): Node[] {
  return messageParts(m.text ?? '', { bot: !!c?.bot, names: mayName(m.text) }).map(nodeOf)
}

/** A cheap look: only such a text is drawn anew when names can be looked up. */
export const mayName = (text = ''): boolean => namesState().network !== 'none' && /@|\.[a-z]|zelna:|\/add#/i.test(text)

function nodeOf(part: Part): Node {
  switch (part.kind) {
    case 'text': return document.createTextNode(part.text)
    case 'channel':
    case 'contact': {
      const isChannel = part.kind === 'channel'
      const chip = linkChip('zellink', isChannel ? 'channel' : 'person', t(isChannel ? 'link.channel' : 'link.contact'))
      Object.assign(chip.dataset, { zelk: isChannel ? 'c' : 'u', zelcard: part.address })
      if (part.title) chip.title = part.title
      return chip
    }
    case 'web': {
      const chip = linkChip('weblink', 'globe', webLabel(part.link))
      chip.dir = 'ltr'
      chip.dataset.weburl = chip.title = part.link.href
      return chip
    }
    case 'name': {
      const chip = pressable(make('span', 'namelink', part.text))
      chip.dir = 'ltr'
      chip.dataset.name = part.name
      if (part.title) chip.title = part.title
      return chip
    }
    case 'command': {
      const chip = pressable(make('span', 'botcmd', part.text))
      chip.dataset.cmd = part.text
      return chip
    }
    default: return part satisfies never
  }
}

function linkChip(kind: string, icon: 'person' | 'channel' | 'globe', label: string): HTMLElement {
  const chip = pressable(make('span', kind))
  chip.append(iconNode(icon), make('span', '', label))
  return chip
}

/** Inline, so that a long one wraps like the words around it; a real button could not. */
function pressable(node: HTMLElement): HTMLElement {
  node.setAttribute('role', 'button')
  node.tabIndex = 0
  return node
}
