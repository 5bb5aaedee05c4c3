/** The line of names in a shell's network panel: where questions leave, what failed, and how old what is proven is. */
import { netTransport, overlayOnly, relays } from '../net/index.ts'
import { nsV2CapOf } from './gates.ts'
import { hasNames, namesFailures, namesRoomNow } from './late.ts'

const ERROR_MAX = 120
const HOUR_S = 3600

/** A relay by the beginning of its key. */
const named = ({ key, ygg }: { key: string; ygg: boolean }): string => `${key} ${ygg ? 'ygg' : 'clearnet'}`

/** Never fails: it is read when something else already did. */
export function nsDiagLine(): string {
  if (!hasNames()) return ''
  try {
    const diag = namesRoomNow()?.diag?.()
    if (diag) return lineOf(diag)
  } catch {
    // It counts as not there.
  }
  return `ns=${namesFailures() ? `boot failed ×${namesFailures()}` : 'not loaded'}`
}

function lineOf({ iso, names, namesYgg, up, entry, last, pin }: ReturnType<NonNullable<NonNullable<ReturnType<typeof namesRoomNow>>['diag']>>): string {
  const why = entry?.ready ? '' : !names ? whyNone() : last ? 'entry' : ''
  return [
    `ns= mode ${netTransport()}${iso ? ' iso' : ''}`,
    `relays ${names} (ygg ${namesYgg}, up ${up})`,
    `entry ${entry ? `${named(entry)} ${entry.ready ? 'ready' : 'closed'}` : '—'}`,
    ...(last ? [`last ${named(last)} ${last.ago}s ago: ${last.err.slice(0, ERROR_MAX)}`] : []),
    ...(why ? [`why ${why}`] : []),
    `pin h${pin.h} ${Math.max(0, Math.floor(pin.age / HOUR_S))}h old`,
  ].join(' · ')
}

/** Some relay offers names, and the transport leads to none of them. */
const whyNone = (): string => (!relays.some(nsV2CapOf) ? 'noNames' : overlayOnly() ? 'noYgg' : netTransport() === 'clearnet' ? 'noClear' : 'noNames')
