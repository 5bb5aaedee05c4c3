import { netTransport, YGG_FAILBACK_MS, YGG_FAILOVER_MS, type Moved } from '../net/index.ts'
import { netLogPush } from './log.ts'

/** What the policy of the transport decided, in the log's words. */
export function noteMoved({ opened, standby, barred }: Moved): void {
  if (opened) netLogPush('policy', `failover: ${opened} ClearNet channel(s) opened — no Ygg relay for ${YGG_FAILOVER_MS / 1000} s`)
  if (standby) netLogPush('policy', `failback: ${standby} ClearNet channel(s) parked after ${YGG_FAILBACK_MS / 1000} s of stable Ygg`)
  if (barred && netTransport() === 'ygg-only') netLogPush('policy', `Ygg-only: ${barred} ClearNet channel(s) closed`)
}
