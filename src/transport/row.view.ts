/** The choice of the transport, as a row of three with a word on each and one on the engine. */
import { html, render } from 'lit-html'
import { t } from '../base/text.ts'
import type { NetTransport } from '../net/index.ts'
import { chosenTransport, NET_TRANSPORTS } from './mode.ts'
import { answered, modeEngine, setNetTransport } from './switch.ts'

const NAME = { auto: 'tui.tr_ygg', clearnet: 'tui.tr_classic', 'ygg-only': 'tui.tr_yggonly' } as const satisfies Record<NetTransport, string>
const HINT = { auto: 'tui.mode_auto_hint', clearnet: 'net.tr_hint_clear', 'ygg-only': 'net.tr_hint_yggonly' } as const satisfies Record<NetTransport, string>
const ID = { auto: 'trAuto', clearnet: 'trClear', 'ygg-only': 'trYggOnly' } as const satisfies Record<NetTransport, string>

/** The last one pressed, while its switch runs. */
let pressed: NetTransport | undefined
let running = 0

function netTransportEngineLine(): string {
  if (running) return t('net.tr_switching')
  if (answered && !answered.ok) return t('tui.tr_fail', { e: answered.err || '?' })
  return modeEngine().line(chosenTransport())
}

export function netTransportRowRender(place: HTMLElement): void {
  const shown = pressed ?? chosenTransport()
  const line = netTransportEngineLine()
  render(html`
    <h2 class="group-title" id="trLabel">${t('transport.label')}</h2>
    <div class="segments" role="group" aria-labelledby="trLabel">
      ${NET_TRANSPORTS.map((mode) => html`
        <button type="button" id=${ID[mode]} class=${mode === shown ? 'on' : ''} aria-pressed=${mode === shown}
          @click=${() => void netTransportClick(mode, place)}>${t(NAME[mode])}</button>`)}
    </div>
    <p class="group-hint" id="trHint">${t(HINT[shown])}</p>
    <p class="group-hint ${!running && answered && !answered.ok ? 'bad' : ''}" id="trEngine" role="status" ?hidden=${!line}>${line}</p>`, place)
}

/** The mode that holds is pressed to try again what the engine refused. */
async function netTransportClick(mode: NetTransport, place: HTMLElement): Promise<void> {
  if (mode === (pressed ?? chosenTransport()) && answered?.ok !== false && modeEngine().agrees(mode)) return
  pressed = mode
  running++
  netTransportRowRender(place)
  try {
    await setNetTransport(mode)
  } finally {
    if (!--running) pressed = undefined
    netTransportRowRender(place)
  }
}
