/** Where an alert goes, and how. Only what the record binds decides: whoever holds the locked device could rewrite the rest. */
import {
  currentServersText, isYggGroupRelay, parseServers, relays, relayUp, type NetTransport, type RelaySpec,
} from '../../net/index.ts'
import { ports } from '../ports.ts'
import type { Sos } from './record.ts'

/** Also where an engine keeps others from it. */
type Passing = RelaySpec & { sosBypass: true }

export interface SosPlan {
  mode: NetTransport
  ygg: RelaySpec[]
  classic: Passing[]
  /** Strangers', which are asked only while none of the person's own answers. */
  lent: Passing[]
  /** A desktop engine has to be asked to let these pass. */
  bypass: boolean
}

const passing = (spec: RelaySpec): Passing => ({ ...spec, sosBypass: true })

export function sosPlan(source?: Sos | string | null): SosPlan {
  const record: Sos = typeof source === 'object' ? source ?? {} : { specs: source ?? '' }
  const { ygg: table, tr: mode = 'auto' } = record
  const listed = parseServers(record.specs ?? currentServersText(), true)
  const overlay = mode === 'clearnet' ? [] : ports.engine.overlayRelays(table)
    // The build's own table may name relays that this account never used.
    .filter(({ key }) => table !== undefined || listed.some((spec) => spec.key === key))
  const ygg = [...new Map(overlay.map((spec) => [spec.url, spec])).values()]
  // At the locked screen no pool runs. Then these are the alert's only sure road, whatever the mode.
  const live = relays.some((relay) => isYggGroupRelay(relay) && relayUp(relay) && ygg.some(({ key }) => key === relay.key))
  const classic = mode === 'ygg-only' && live ? [] : listed.map(passing)
  const lent = mode === 'ygg-only' ? [] : parseServers(record.lent ?? '', true).map(passing)
  return { mode, ygg, classic, lent, bypass: classic.length > 0 && !!ports.engine.letPass }
}
