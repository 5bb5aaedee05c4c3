/** What the engine counts, a line each. */
import { t } from '../../base/text.ts'
import { isYggGroupRelay, netTransport, relays } from '../../net/index.ts'
import { namesLine } from '../../transport/index.ts'
import type { EngineStatus } from './calls.ts'

const count = (n: number | undefined): string => String(n ?? 0)
const stateOf = (on: boolean | undefined, yes: string, no: string): string => (on === undefined ? '—' : on ? yes : no)

/**
 * The pool calls a relay by its name and the engine heard no name yet: the web view looked it up by itself, past the engine's own
 * resolver.
 */
function netProxyBypassed(proxy: EngineStatus['proxy']): boolean {
  if (!proxy?.accepted || proxy.byName || !proxy.byLiteral || netTransport() === 'ygg-only') return false
  return relays.some((relay) => !isYggGroupRelay(relay) && URL.canParse(relay.url) && /^(?!\[)(?![\d.]+$)./.test(new URL(relay.url).hostname))
}

export function counterLines({ proxy = {}, ygg = {}, dns = {}, upstream }: EngineStatus): string[] {
  const { mesh = {} } = proxy
  return [
    t('tui.stat_proxy', { port: proxy.port ? String(proxy.port) : '—', acc: count(proxy.accepted), tn: count(proxy.tunnelled) }),
    t('tui.stat_atyp', { n: count(proxy.byName), l: count(proxy.byLiteral) }),
    t('tui.stat_mesh', { a: count(mesh.attempts), ok: count(mesh.ok), fb: count(mesh.fallback) }),
    t('tui.stat_ygg', {
      r: ygg.ready ? '1' : '0', p: count(ygg.peers), u: count(ygg.up), tx: stateOf(ygg.enabled, 'ygg', 'classic'),
      rt: stateOf(ygg.primed, '✓', ygg.priming ? '…' : '✗'),
    }),
    t('tui.stat_dns', { d: count(dns.doh_queries), q: count(dns.doq?.queries) }),
    t('tui.stat_dnsrc', { ch: count(dns.cache_hits), lr: count(dns.ladder_runs), sb: count(dns.served_baked) }),
    ...(upstream?.spec ? [t('tui.stat_up', { s: upstream.spec, ok: count(upstream.ok), f: count(upstream.fail) })] : []),
    ...namesLine(),
    ...(netProxyBypassed(proxy) ? [t('tui.stat_bypass')] : []),
  ]
}
