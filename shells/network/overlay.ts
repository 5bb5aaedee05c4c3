/** An overlay network of this machine: who is where on it, "[200::1]:9099" and the address behind it. */
export interface Place {
  host: string
  port: number
}
export type Overlay = Map<string, Place>

/** Gives each relay an address there, and the table that names them to a page. */
export function overlayOf(lines: readonly string[]): { overlay: Overlay; table: string } {
  const overlay: Overlay = new Map()
  const table = lines.map((line, at) => {
    const { port, search } = new URL(line)
    const place = `[200:${at + 1}::1]:9099`
    overlay.set(place, { host: '127.0.0.1', port: Number(port) })
    return place + search
  })
  return { overlay, table: table.join('\n') }
}
