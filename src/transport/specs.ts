/** What of the overlay's table enters the pool, in the form that this shell's engine dials. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { isPlaceholderRelay, parseSpec, type RelaySpec } from '../net/index.ts'
import { chosenTransport } from './mode.ts'
import { yggTableEntries, type YggEntry } from './table.ts'

/** What a phone's engine is told to dial; a desktop's knows the address from the table that it was given. */
function yggOverlaySpec({ id, host, port, key, cert }: YggEntry, native: boolean): RelaySpec {
  const url = `${native ? 'native' : 'ws'}://${id}`
  const spec = `${url}?key=${key}`
  return native
    ? { spec, url, key, cert, ygg: true, dial: null, native: { kind: 'ygg', host, port, sni: cert, path: '/' } }
    : { spec, url, key, cert, ygg: true, dial: spec, native: null }
}

export function yggOverlaySpecs(entries: readonly YggEntry[], native: boolean): RelaySpec[] {
  const usable = entries.filter(({ overlay, err }) => overlay && !err)
  return [...new Map(usable.map((entry) => [entry.id, yggOverlaySpec(entry, native)])).values()]
}

/** A line of the table that names no overlay address is an ordinary relay. */
export const yggClearSpec = ({ id, key }: YggEntry): string => `wss://${id}?key=${key}`

/** `overlayOn`: false where the engine has switched the overlay off by itself. */
export function nativeSpecs({ native, overlayOn, quiet = false }: { native: boolean; overlayOn: boolean; quiet?: boolean }): RelaySpec[] {
  const mode = chosenTransport()
  const entries = yggTableEntries()
  const clear = mode === 'ygg-only' ? [] : entries.filter(({ overlay }) => !overlay).flatMap((entry) => {
    const line = yggClearSpec(entry)
    return (!isPlaceholderRelay(line) && parseSpec(line)) || []
  })
  if (mode === 'clearnet' || !overlayOn) return clear
  if (!quiet) yggRefusedToast(entries.filter(({ err }) => err))
  return [...clear, ...yggOverlaySpecs(entries, native)]
}

let warned = ''
/** After the table was saved, what is still wrong with it is said again. */
export const forgetRefused = (): void => void (warned = '')

function yggRefusedToast(refused: readonly YggEntry[]): void {
  const addr = refused.map(({ id }) => id).join(', ')
  if (!addr || addr === warned) return
  warned = addr
  toast(t(refused.some(({ err }) => err === 'badcert') ? 'toast.ygg_badcert' : 'toast.ygg_nocert', { addr }))
}
