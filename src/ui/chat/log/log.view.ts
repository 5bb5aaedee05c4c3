/** The messages on the screen. A bubble stays the same node for as long as nothing in it changes. */
import { t } from '../../../base/text.ts'
import { el, make } from '../../../kit/index.view.ts'
import type { Contact, PeerKey } from '../../../state/types.ts'
import { dayKey, loadOlder } from '../../../store/index.ts'
import { dateSepNode } from '../../../store/index.view.ts'
import { RENDER_WINDOW, view } from '../view.ts'
import { bubble, bubbleFacts } from './bubble.view.ts'
import { rowsOf, type Row } from './rows.ts'

interface Painted {
  node: HTMLElement
  facts: unknown[]
}
let paintedFor: Contact | undefined
let painted = new Map<string, Painted>()

export function paintLog(c: Contact, key: PeerKey): void {
  const log = el('log')
  if (!log) return
  const fresh = paintedFor !== c
  const before = fresh ? new Map<string, Painted>() : painted
  painted = new Map()
  paintedFor = c

  const at = log.scrollTop
  const nodes = rowsOf(c, view.renderLimit).map((row) => {
    const [name, facts] = nameAndFacts(row, c)
    const known = before.get(name)
    const kept = known && same(known.facts, facts) ? known : { node: build(row, c, key), facts }
    painted.set(name, kept)
    return kept.node
  })
  place(log, nodes)
  log.scrollTop = view.stickBottom ? log.scrollHeight : at
}

export function clearLog(): void {
  paintedFor = undefined
  painted = new Map()
  el('log')?.replaceChildren()
}

function nameAndFacts(row: Row, c: Contact): [name: string, facts: unknown[]] {
  switch (row.kind) {
    case 'earlier': return ['earlier', [row.n, t('chat.showEarlier')]]
    case 'day': return [`day ${dayKey(row.time)}`, [dayKey(Date.now()), t('date.today')]]
    case 'message': return [row.m.id, bubbleFacts(row.m, c)]
    default: return row satisfies never
  }
}

const same = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((fact, at) => fact === b[at])

function build(row: Row, c: Contact, key: PeerKey): HTMLElement {
  switch (row.kind) {
    case 'earlier': return earlierButton(row.n, key)
    case 'day': return dateSepNode(row.time)
    case 'message': return bubble(row.m, c)
    default: return row satisfies never
  }
}

/** Touches only what changed: a node that stays keeps its focus and its animation. */
function place(log: HTMLElement, nodes: readonly HTMLElement[]): void {
  const wanted = new Set<Element>(nodes)
  const stays = [...log.children].filter((child) => wanted.has(child) || void child.remove())
  if (!stays.length) return log.append(...nodes)
  let next = log.firstElementChild
  for (const node of nodes) {
    if (node === next) next = next.nextElementSibling
    else log.insertBefore(node, next)
  }
}

function earlierButton(n: number, key: PeerKey): HTMLElement {
  const button = make('button', 'btn quiet showearlier', n ? t('chat.showEarlierN', { n }) : t('chat.showEarlier'))
  button.type = 'button'
  button.addEventListener('click', () => void showEarlier(key))
  return button
}

/** The reader stays at the same message while older ones come in above it. */
async function showEarlier(key: PeerKey): Promise<void> {
  const c = paintedFor
  const log = el('log')
  if (!c || !log) return
  const loaded = (c._older?.length ?? 0) + c.messages.length
  if (loaded <= view.renderLimit) await loadOlder(key)
  if (paintedFor !== c) return
  view.stickBottom = false
  view.renderLimit += RENDER_WINDOW
  const below = log.scrollHeight - log.scrollTop
  paintLog(c, key)
  log.scrollTop = log.scrollHeight - below
}
