/** The box that shows a transport log, and the button that copies it. */
import { t } from '../base/text.ts'
import { copyText, iconNode, make } from '../kit/index.view.ts'
import { NET_LOG_CAP, netLogDocument, netLogLine, netLogRedact, netLogStamp, type LogEvent } from './log.ts'

const SLACK_PX = 6
const SHOWN_MS = 1800

/** By kind: what the engine does, the stages of one connection, and what the page notes by itself. */
const NET_LOG_TAG: Record<string, string> = {
  dial: '🔌', doh: '🔍', doq: '🌐', ygg: '🕸', proxy: '↗️', test: '✅', transport: '⚙️',
  accept: '📥', allow: '🧿', classic: '🛣', resolve: '🔎', done: '🟢', tunnel: '🔄',
  open: '↗️', opened: '🟢', closed: '⏹', err: '⚠️', ready: '✅', policy: '⚙️', mode: '🔀', engine: '⚙️',
}

const netLogAtBottom = (box: HTMLElement): boolean => box.scrollHeight - box.scrollTop - box.clientHeight <= SLACK_PX

function netLogRow(event: LogEvent): HTMLElement {
  const tag = Object.hasOwn(NET_LOG_TAG, event.k) ? NET_LOG_TAG[event.k] : '·'
  const row = make('div', event.k === 'doh' || event.k === 'doq' ? 'faint' : '', `${netLogStamp(event.ts).slice(11, 19)} ${tag} ${netLogRedact(event.m)}`)
  row.dataset.l = netLogLine(event)
  return row
}

/** Oldest first. Who reads older lines is never moved. */
export function netLogAppend(box: HTMLElement, events: readonly LogEvent[]): void {
  if (!events.length) {
    if (!box.childElementCount) box.append(make('p', 'netlog-empty', t('tui.log_empty')))
    return
  }
  const follows = netLogAtBottom(box)
  box.querySelector('.netlog-empty')?.remove()
  box.append(...events.slice(-NET_LOG_CAP).map(netLogRow))
  while (box.childElementCount > NET_LOG_CAP) box.firstElementChild!.remove()
  if (follows) box.scrollTop = box.scrollHeight
}

type Shown = '' | 'ok' | 'fail'
const timers = new WeakMap<HTMLElement, ReturnType<typeof setTimeout>>()
const busy = new WeakSet<HTMLElement>()

export function netLogCopyPaint(button: HTMLElement, state: Shown): void {
  const text = t(state === 'ok' ? 'tui.trace_copied' : state === 'fail' ? 'tui.trace_copyfail' : 'log.copy')
  button.replaceChildren(...(state ? [] : [iconNode('copy')]), text)
  button.setAttribute('aria-label', text)
  button.title = t('log.copy')
  button.classList.toggle('ok', state === 'ok')
  button.classList.toggle('bad', state === 'fail')
}

/** Says for a moment whether the text got there. */
export async function netLogCopy(button: HTMLElement, source: () => readonly (LogEvent | string)[] | Promise<readonly (LogEvent | string)[]>): Promise<void> {
  if (busy.has(button)) return
  busy.add(button)
  let copied = false
  try {
    copied = await copyText(netLogDocument(await source()))
  } catch {
    // Told as a failed copy.
  }
  busy.delete(button)
  netLogCopyPaint(button, copied ? 'ok' : 'fail')
  clearTimeout(timers.get(button))
  timers.set(button, setTimeout(() => netLogCopyPaint(button, ''), SHOWN_MS))
}
