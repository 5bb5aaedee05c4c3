/** The transport of the page and the gate of the desktop's engine, whose answer is the truth. */
import { messageOf } from '../../base/errors.ts'
import { t } from '../../base/text.ts'
import type { NetTransport } from '../../net/index.ts'
import { answered, type Echo, type ModeEngine } from '../../transport/index.ts'
import { command } from '../commands.ts'
import { parsed } from './calls.ts'

const NET_TR_WIRE = { auto: 'ygg', clearnet: 'classic', 'ygg-only': 'ygg-only' } as const satisfies Record<NetTransport, string>
const FROM_WIRE: Record<string, NetTransport> = { classic: 'clearnet', 'ygg-only': 'ygg-only', ygg: 'auto', 'auto-ygg': 'auto' }
const netTrFromWire = (wire = ''): NetTransport | undefined => (Object.hasOwn(FROM_WIRE, wire) ? FROM_WIRE[wire] : undefined)

type Told = { ok: true; wire: string } | { ok: false; err: string }
const tellMode = (wire: string): Promise<Told> => command('zelna_transport_mode', { mode: wire }).then(
  (answer): Told => ({ ok: true, wire: parsed<{ mode?: string }>(answer)?.mode ?? wire }),
  (error: unknown): Told => ({ ok: false, err: messageOf(error) || 'rejected' }),
)

async function push(mode: NetTransport): Promise<Echo> {
  const told = await tellMode(NET_TR_WIRE[mode])
  if (mode === 'ygg-only' && !(told.ok && netTrFromWire(told.wire) === 'ygg-only')) {
    // An older engine: it keeps the overlay up, and the page alone keeps the other relays out.
    const kept = told.ok && netTrFromWire(told.wire) === 'auto' ? told : await tellMode('ygg')
    return { ok: kept.ok, eff: mode, wire: kept.ok ? kept.wire : '', pageOnly: true, err: told.ok ? '' : told.err }
  }
  return told.ok ? { ok: true, wire: told.wire, eff: netTrFromWire(told.wire) ?? mode } : { ok: false, eff: mode, err: told.err }
}

export const deskModes: ModeEngine = {
  push,
  agrees: (mode) => !answered?.ok || !answered.wire || !!answered.pageOnly || netTrFromWire(answered.wire) === mode,
  line: (mode) => (!answered ? '' : answered.pageOnly ? t('tui.tr_pageonly') : t('net.tr_engine', { m: answered.wire || NET_TR_WIRE[mode] })),
}
