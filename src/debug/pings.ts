/** Round trips while the diagnosis is open, whether or not the network's own diagnosis is on. Nobody waits for them. */
import { now } from '../base/time.ts'
import { measureRelayPing, relays, type RelayEntry } from '../net/index.ts'

const last = new Map<string, { ms: number | null; at: number }>()
const asked = new Set<string>()

export function dbgPing(): void {
  for (const relay of relays) {
    const { url } = relay
    if (asked.has(url)) continue
    asked.add(url)
    void measureRelayPing(relay).then((ms) => {
      last.set(url, { ms, at: now() })
      asked.delete(url)
    })
  }
}

export const lastPing = ({ url }: RelayEntry): { ms: number | null; at: number } | undefined => last.get(url)
