/** What the engine tells of its ways out, a line each: counters and flags, no address. */
import { t } from '../../base/text.ts'
import { namesLine } from '../../transport/index.ts'
import { NT_VIA } from '../engine/socket.ts'
import type { Status } from './config.ts'

const whole = (n: number | undefined): number => Math.trunc(n ?? 0)
export const viaName = (code: number | undefined): string => NT_VIA[code ?? -1] || `via${code}`

/** What this engine's name lookup can do. */
export const _znsDnsCaps = { doq: false, all: false }
export function noteDnsCaps({ engine }: Status): void {
  const dns = engine?.dns
  _znsDnsCaps.doq = dns?.doqBuilt === true || dns?.doq_compiled === true
  _znsDnsCaps.all = dns?.dohParallel === true || dns?.doh_won !== undefined
}

export const znsDnsModeKey = (mode?: string): string => (mode === 'doq' ? 'zns.dns_doq' : _znsDnsCaps.doq ? 'zns.dns_auto_doq' : 'zns.dns_auto')

export function routeLines(status: Status): string[] {
  const { mode, proxyType = 'none', proxyUp, yggEnabled, engine = {}, err, lastErrClass, diag, eph } = status
  const { ygg, streams, dns } = engine
  const line = (key: string, value: string): string => `${t(key)}: ${value}`
  const lines = [
    line('zns.st_mode', t(mode === 'strict' ? 'zns.mode_strict' : mode === 'any' ? 'zns.mode_any' : 'zns.mode_standard')),
    line('zns.st_proxy', proxyType === 'none' ? t('zns.type_none')
      : `${proxyType} — ${t(proxyUp === true ? 'zns.st_up' : proxyUp === false ? 'zns.st_down' : 'zns.st_unknown')}`),
    line('zns.ygg', yggEnabled === false ? t('zns.st_off') : ygg?.up === true ? t('zns.st_ygg_up', { n: whole(ygg.peers) }) : t('zns.st_ygg_down')),
    line('zns.st_streams', t('zns.st_streams_v', { ygg: whole(streams?.ygg), direct: whole(streams?.direct), proxy: whole(streams?.proxy) })),
  ]
  if (dns) {
    const used = (dns.providers ?? []).filter(({ ok, fail }) => ok || fail)
      .map(({ id, ok, lastMs }) => `${id}${ok ? '✓' : '×'}${lastMs ? ` ${whole(lastMs)}ms` : ''}`).join(', ')
    lines.push(line('zns.st_dns', t(znsDnsModeKey(dns.mode)) + (dns.lastSource ? ` — ${t('zns.st_dns_src', { src: dns.lastSource })}` : '')))
    if (used) lines.push(`  ${used}`)
  }
  if (err) lines.push(line('zns.st_err', `${whole(err)}${lastErrClass === undefined ? '' : ` (${lastErrClass})`}`))
  if (diag) lines.push(t('zns.st_diag'))
  if (eph) lines.push(`eph=${JSON.stringify(eph)}`)
  return [...lines, ...namesLine()]
}
