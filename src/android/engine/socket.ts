/** A stream of the phone's network engine, with the surface of a WebSocket. Its key and all sealing stay in the page. */
import { dec, enc, u32le } from '../../base/bytes.ts'
import { now } from '../../base/time.ts'
import type { NativeTarget, RelayAddress, RelaySocket } from '../../net/index.ts'
import { netLogPush } from '../../transport/index.ts'
import { link, NT } from './link.ts'

const CREDIT_STEP = 32
const GRACE_MS = 3000
const REASON_MAX = 80
const ERRORS_KEPT = 24
const ERRORS_MS = 60_000
/**
 * Indexed by the first byte of the OPENED payload: 2 gives "direct", and a number past the table,
 * such as 9, becomes "via9".
 */
export const NT_VIA = ['', 'mesh', 'direct', 'socks5', 'http', 'https', 'vless']
const CONNECTING = 0
const OPEN = 1
const CLOSING = 2
const CLOSED = 3

/**
 * Shared by all sockets of the page and kept oldest first, so shifting drops the oldest.
 */
const errors: { cls: number; at: number }[] = []
function noteError(cls: number): void {
  errors.push({ cls, at: now() })
  // The entry just pushed is too young to drop, so the list never runs empty here.
  while (errors.length > ERRORS_KEPT || now() - errors[0]!.at > ERRORS_MS) errors.shift()
}

/** What most streams of the last minute failed for: 3 the proxy, 9 relays out of reach, 0 nothing to tell. */
export function nativeErrHint(): 0 | 3 | 9 {
  const counts = new Map<number, number>()
  let leader = 0
  let most = 0
  for (const { cls, at } of errors) {
    // Old entries are removed only when a new error arrives, so they may still lie here and must
    // be skipped.
    if (now() - at > ERRORS_MS) continue
    const count = (counts.get(cls) ?? 0) + 1
    counts.set(cls, count)
    // A tie keeps the class that reached the count first: 9, 3, 3, 9 gives 3.
    if (count > most) [leader, most] = [cls, count]
  }
  // Another class in the lead hides both: 5, 5, 9 gives 0.
  return leader === 3 || leader === 9 ? leader : 0
}

/** Where the engine dials for a relay; null for an address that is none. */
export function nativeTargetOf({ native, url }: Pick<RelayAddress, 'native' | 'url'>): NativeTarget | null {
  if (native) return native
  if (!URL.canParse(url)) return null
  const { protocol, hostname, port } = new URL(url)
  const kind = protocol === 'wss:' ? 'wss' : protocol === 'ws:' ? 'ws' : null
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase()
  if (!kind || !host) return null
  // A colon or nothing but digits and dots means an IP address, which gets an empty sni.
  const isLiteral = host.includes(':') || /^[\d.]+$/.test(host)
  // URL leaves out a scheme's default port, so an empty one counts as 0 and falls back to 443 or
  // 80.
  return { kind, host, port: Number(port) || (kind === 'wss' ? 443 : 80), sni: isLiteral ? '' : host, path: '/' }
}

/**
 * The state only moves forward. The link hands over frames by stream number, and a CLOSED frame,
 * an ERR frame or the grace timer ends the socket, whichever comes first.
 */
export class NativeSocket implements RelaySocket {
  readyState: number = CONNECTING
  readonly binaryType = 'arraybuffer'
  readonly url: string
  readonly sid: number
  via = ''
  errClass = 0
  onopen: RelaySocket['onopen'] = null
  onmessage: RelaySocket['onmessage'] = null
  onerror: RelaySocket['onerror'] = null
  onclose: RelaySocket['onclose'] = null
  #received = 0
  #grace: ReturnType<typeof setTimeout> | undefined

  constructor({ kind, host, port, sni, path, route, bypass }: NativeTarget, ident: 'main' | 'eph') {
    const place = `${host.includes(':') ? `[${host}]` : host}:${port}`
    this.url = `native://${kind}/${place}`
    // Comes before the OPEN frame, which needs the number. It also binds the link, so the greeting
    // goes out first; until the engine answers, OPEN waits in the link's queue.
    this.sid = link.open(this)
    const record = { kind, host, port, sni, path: path || '/', route: route ?? 'auto', ident, ...(bypass && { bypass }) }
    link.send(NT.OPEN, this.sid, enc(JSON.stringify(record)))
    netLogPush('open', `#${this.sid} ${kind} ${place}${bypass ? ` bypass=${bypass}` : ''}`)
  }

  send(bytes: Uint8Array): void {
    // Sending too early throws, while bytes sent after close() are dropped without a word.
    if (this.readyState === CONNECTING) throw new Error('InvalidStateError')
    if (this.readyState === OPEN) link.send(NT.SEND, this.sid, bytes)
  }

  close(code = 1000): void {
    if (this.readyState >= CLOSING) return
    this.readyState = CLOSING
    // Low byte first, as the CLOSED frame is read: 1000 goes out as 232 and 3.
    link.send(NT.CLOSE, this.sid, Uint8Array.of(code & 0xff, code >> 8))
    this.#grace = setTimeout(() => this.#end(1006, 'no terminal frame', false), GRACE_MS)
  }

  take(type: number, payload: Uint8Array): void {
    // Both final frames are handled before the check for a closing socket, or the answer to
    // close() would be ignored and each close would run into the grace timer.
    if (type === NT.CLOSED) return this.#end(payload[0]! | (payload[1]! << 8), dec(payload.subarray(2)), true)
    if (type === NT.ERR) {
      const cls = this.errClass = payload[0] ?? 0
      noteError(cls)
      this.onerror?.({ cls } as never)
      const detail = dec(payload.subarray(1))
      return this.#end(1006, `err${cls}${detail && ` ${detail}`}`, false)
    }
    // Messages that arrive after close() are dropped and earn the engine no more credit.
    if (this.readyState >= CLOSING) return
    if (type === NT.OPENED && this.readyState === CONNECTING) {
      this.readyState = OPEN
      this.via = NT_VIA[payload[0] ?? 0] ?? `via${payload[0]}`
      netLogPush('opened', `#${this.sid} via ${this.via}`)
      this.onopen?.({} as never)
    } else if (type === NT.MSG) {
      // The engine sends no more than it was granted.
      if (++this.#received % CREDIT_STEP === 0) link.send(NT.CREDIT, this.sid, u32le(CREDIT_STEP))
      this.onmessage?.({ data: payload.slice().buffer as ArrayBuffer })
    }
  }

  #end(code: number, reason: string, wasClean: boolean): void {
    // Lets onclose fire once only, even if a final frame follows the time-out.
    if (this.readyState === CLOSED) return
    this.readyState = CLOSED
    clearTimeout(this.#grace)
    link.release(this.sid)
    netLogPush(wasClean ? 'closed' : 'err', `#${this.sid} ${code}${reason && ` ${reason.slice(0, REASON_MAX)}`}`)
    this.onclose?.({ code, reason, wasClean })
  }
}
