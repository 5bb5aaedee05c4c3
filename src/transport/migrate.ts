/** Server lists of older phones held relays of the overlay, behind a proxy of that time. They move to the overlay's own table. */
import { device } from '../base/device.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { addToTable, isYggV6, parseYggLine, type YggLine } from './table.ts'

const SERVERS = 'zelna_servers'
/** That proxy had a port for each line of the table. */
const [PORT_FROM, PORT_TO] = [18099, 18130]

const isOldProxy = (line: string): boolean => {
  const port = Number(/^wss?:\/\/127\.0\.0\.1:(\d+)(?:[/?#]|$)/i.exec(line)?.[1])
  return port >= PORT_FROM && port <= PORT_TO
}

/** Once at the start. What it finds is there only once. */
export function nativeMigrateServers(): void {
  const stored = device.get(SERVERS)
  if (stored === null) return
  const moved: YggLine[] = []
  let scrubbed = 0
  let dropped = 0
  const kept = stored.split(/[\n,]/).map((line) => line.trim()).filter(Boolean).filter((line) => {
    if (isOldProxy(line)) {
      scrubbed++
      return false
    }
    const [, host = '', port, query] = /^wss?:\/\/\[([\da-f:]+)\]:(\d{1,5})\/?\?(.*)$/i.exec(line) ?? []
    if (!isYggV6(host)) return true
    const entry = parseYggLine(`[${host}]:${port}?${query}`)
    if (entry) moved.push(entry)
    else dropped++
    return false
  })
  if (!scrubbed && !moved.length && !dropped) return
  // First where they go, then where they came from: a full disk must not lose them in between.
  if (!addToTable(moved)) return
  if (kept.length) device.set(SERVERS, kept.join('\n'))
  else device.remove(SERVERS)
  toast(t(moved.length || dropped ? 'toast.ygg_migrated' : 'toast.ygg_scrubbed'))
}
