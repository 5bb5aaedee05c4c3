/** The links to all relays, each with its last two minutes as a line. The monitor in the settings and the diagnosis show the same. */
import { html, nothing, svg, type TemplateResult } from 'lit-html'
import { numberLang, t } from '../base/text.ts'
import { NM_CAP, nmSt, type LinkStats } from './links.ts'
import { relays, relayUp } from './relays.ts'
import type { RelayChannel, RelayEntry } from './types.ts'
import { world } from './world.ts'

const WIDTH = 262
const HEIGHT = 36
const WS_STATE = ['CONNECTING', 'OPEN', 'CLOSING', 'CLOSED']

function sparkSVG({ pings }: LinkStats): TemplateResult {
  const known = pings.filter((ms) => ms !== null)
  const average = known.length ? Math.round(known.reduce((sum, ms) => sum + ms, 0) / known.length) : null
  const top = Math.max(150, ...known)
  const place = (ms: number, at: number): string => `${(2 + at * 258 / (NM_CAP - 1)).toFixed(1)} ${(33 - ms / top * 28).toFixed(1)}`
  // A gap ends a run; a run of one point draws nothing.
  const runs: string[][] = [[]]
  pings.forEach((ms, at) => (ms === null ? runs.push([]) : runs.at(-1)!.push(place(ms, at))))
  const newest = pings.findLastIndex((ms) => ms !== null)
  const [x, y] = newest < 0 ? [] : place(pings[newest]!, newest).split(' ')
  const pace = average === null ? 'none' : average < 120 ? 'good' : average < 400 ? 'fair' : 'poor'
  return html`
    <svg class="spark ${pace}" viewBox="0 0 ${WIDTH} ${HEIGHT}" aria-hidden="true">
      <path class="base" d="M2 33H260"></path>
      ${runs.filter((run) => run.length > 1).map((run) => svg`<path d=${`M${run.join('L')}`}></path>`)}
      ${x ? svg`<circle cx=${x} cy=${y} r="2.4"></circle>` : nothing}
    </svg>
    <p class="dim">${average === null ? t('dbg.noData') : t('dbg.spark', { average, top: Math.max(...known), count: `${known.length}/${NM_CAP}` })}</p>`
}

export function netSectionHTML(): TemplateResult {
  const yes = (on: boolean): string => t(on ? 'dbg.yes' : 'dbg.no')
  return html`
    <dl class="facts">
      <div><dt>${t('dbg.netType')}</dt><dd>${connectionType()}</dd></div>
      <div><dt>${t('dbg.masking')}</dt><dd>${yes(true)}</dd></div>
      <div><dt>${t('dbg.os_net')}</dt><dd>${yes(navigator.onLine)}</dd></div>
    </dl>
    ${relays.length ? relays.map(linkBlock) : html`<p class="dim">${t('dbg.noRelays')}</p>`}`
}

/** What only some browsers tell. */
function connectionType(): string {
  const { connection } = navigator as { connection?: { effectiveType?: string; rtt?: number; downlink?: number; saveData?: boolean } }
  return [
    connection?.effectiveType,
    connection?.rtt !== undefined && `rtt~${connection.rtt}`,
    connection?.downlink !== undefined && `${connection.downlink} Mb/s`,
    connection?.saveData && 'saveData',
  ].filter(Boolean).join(' · ') || 'n/a'
}

function linkBlock(relay: RelayEntry): TemplateResult {
  const link = nmSt(relay)
  const probes = link.oks + link.fails
  const loss = probes ? Math.round(100 * link.fails / probes) : 0
  const { idCh, anonCh } = relay
  return html`
    <section class="link">
      <h3><i class="state ${relayUp(relay) ? 'on' : ''}"></i><span>${relay.url}</span><small>${relayScheme(relay)}</small></h3>
      ${sparkSVG(link)}
      <dl class="facts">
        <div><dt>${t('dbg.loss')}</dt><dd class=${loss >= 30 ? 'poor' : loss >= 10 ? 'fair' : ''}>${loss}% (${link.fails}/${probes})</dd></div>
        <div><dt>${t('dbg.reconnects')}</dt><dd>${link.reconnects}</dd></div>
        <div><dt>${t('dbg.uptime')}</dt><dd>${link.firstReady ? inUnits(world.now() - link.firstReady) : '—'}</dd></div>
        <div><dt>${t('dbg.pending')}</dt><dd>${idCh.pending.size + anonCh.pending.size}</dd></div>
        <div><dt>${t('dbg.sock')}</dt><dd>id:${socketState(idCh)} · anon:${socketState(anonCh)} · backoff:${anonCh.retries}</dd></div>
      </dl>
    </section>`
}

const socketState = ({ ws }: RelayChannel): string => (ws ? WS_STATE[ws.readyState] ?? '?' : '—')

/** How the relay is reached; a shell's own socket also tells the road it took. */
export function relayScheme({ url, idCh, anonCh }: RelayEntry): string {
  const scheme = url.slice(0, url.indexOf(':')).toLowerCase()
  const road = idCh.ws?.via ?? anonCh.ws?.via
  const name = { native: 'native', wss: 'wss', ws: 'ws ⚠' }[scheme] ?? '—'
  return road ? `${name} · ${road}` : name
}

function inUnits(ms: number): string {
  const unit = (value: number, name: string): string =>
    new Intl.NumberFormat(numberLang(), { style: 'unit', unit: name, unitDisplay: 'narrow' }).format(value)
  const seconds = Math.round(ms / 1000)
  return seconds < 60 ? unit(seconds, 'second') : `${unit(Math.floor(seconds / 60), 'minute')} ${unit(seconds % 60, 'second')}`
}
