/** What the engine did with each connection, step by step: to look at, and to paste into a report. */
import { t } from '../../base/text.ts'
import { netLogRedact, netLogStamp } from '../../transport/index.ts'

export interface Flow {
  /** Its number, by which the log calls it as well. */
  c: number
  t?: number
  /** What was asked for. */
  l?: string
  ms?: number
  stages?: { at?: number; k?: string; m?: string }[]
}
interface DnsCounts {
  lookups?: number
  doh_queries?: number
  doq?: { queries?: number }
  cache_hits?: number
  cache_misses?: number
  ladder_runs?: number
  cache?: { lkg?: number }
  skipped?: Partial<Record<(typeof REASONS)[number], number>>
}
export interface Trace {
  flows?: { items?: Flow[] }
  metrics?: { dns?: DnsCounts; ygg?: { enabled?: boolean; primed?: boolean }; [part: string]: unknown }
}
const REASONS = ['mesh', 'literal', 'refused', 'config', 'cache'] as const
const METRICS = ['proxy', 'allow', 'dns', 'upstream', 'transport', 'ygg', 'trace']

const whole = (n: number | undefined): number => Math.trunc(Number(n) || 0)
export const flowsOf = (trace: Trace): Flow[] => trace.flows?.items ?? []

export function flowText({ c, t: start, l, ms, stages = [] }: Flow): string {
  return [
    `#${c} ${netLogStamp(start).slice(11, 19)}  ${netLogRedact(l) || '?'}  ${whole(ms)}ms`,
    ...stages.map(({ at, k = '', m }) => `  +${String(whole(at)).padStart(5)}ms ${k.padEnd(9)} ${netLogRedact(m)}`),
  ].join('\n')
}

/** No lookup at all is healthy where each connection says why it needed none. */
export function traceDnsLine({ dns }: NonNullable<Trace['metrics']> = {}): string {
  if (!dns) return ''
  const label = t('tui.trace_dns')
  const hits = whole(dns.cache_hits)
  if (whole(dns.lookups)) {
    return `${label}: ${whole(dns.lookups)} · doh ${whole(dns.doh_queries)} · doq ${whole(dns.doq?.queries)} · cache ${hits}/${hits + whole(dns.cache_misses)}`
      + ` · ladder ${whole(dns.ladder_runs)} · lkg ${whole(dns.cache?.lkg)}`
  }
  const why = REASONS.filter((reason) => whole(dns.skipped?.[reason])).map((reason) => `${t(`tui.trace_dns_sk_${reason}`)} ${whole(dns.skipped![reason])}`)
  return why.length ? `${label}: 0 · ${t('tui.trace_dns_why')} ${why.join(' + ')} · ${t('tui.trace_dns_ok')}` : `${label}: 0`
}

export function traceStatus(trace: Trace): string {
  const { length } = flowsOf(trace)
  if (!length) return t('tui.trace_empty')
  const { ygg } = trace.metrics ?? {}
  const route = ygg && t(!ygg.enabled ? 'tui.trace_route_off' : ygg.primed ? 'tui.trace_route_ok' : 'tui.trace_route_unprimed')
  return `${t('tui.trace_flows')}: ${length}${route ? ` · ${route}` : ''}`
}

export function traceDocument(trace: Trace): string {
  const { metrics } = trace
  const flows = flowsOf(trace)
  return [
    `=== Zelna network trace — ${new Date().toISOString()} ===`,
    '', '[metrics] counters only (engine rule: no hosts, no addresses)',
    ...(metrics ? METRICS.filter((part) => part in metrics).map((part) => `${part.padEnd(9)}: ${JSON.stringify(metrics[part])}`) : ['(engine has no status — is it started?)']),
    '', `[flows] ${flows.length}, newest first`,
    ...flows.flatMap((flow) => ['', flowText(flow)]),
  ].join('\n')
}
