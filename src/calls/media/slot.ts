/** How large the frames of one direction are. Never a packet's own length: the wire would tell speech from silence. */
import { CBR_PROBE, mediaSlot, mediaSlotWide, mediaTarget } from './constants.ts'

export class TxSlot {
  br: number
  fd: number
  /** The exact size that a packet of constant rate has. */
  readonly t0: number
  wide: boolean
  slot: number
  /** Packets of the first encoder seen so far, and whether one of them had another size. */
  n = 0
  odd = false
  /** A smaller slot, from the first packet of encoder `gen` on: what the older one still holds is larger. */
  pend: { s: number; gen: number } | null = null

  /** `trusted`: the encoder has promised packets of one size. */
  constructor(br: number, fd: number, trusted: boolean) {
    this.br = br
    this.fd = fd
    this.t0 = mediaTarget(br, fd)
    this.wide = !trusted
    this.slot = this.size()
  }

  private size(): number {
    return this.wide ? mediaSlotWide(this.br, this.fd) : mediaSlot(this.br, this.fd)
  }

  widen(): void {
    if (this.wide) return
    this.wide = true
    this.slot = Math.max(this.slot, this.size())
  }

  retarget(br: number, fd: number, gen: number): void {
    this.br = br
    this.fd = fd
    const s = this.size()
    this.pend = s >= this.slot ? null : { s, gen }
    if (!this.pend) this.slot = s
  }

  /** The slot for a packet of encoder `gen`; 0 when it does not fit. */
  fit(length: number, gen: number): number {
    if (this.pend && gen >= this.pend.gen) {
      this.slot = this.pend.s
      this.pend = null
    }
    if (gen === 0 && this.n < CBR_PROBE) {
      this.n++
      if (length !== this.t0) this.odd = true
      if (this.n === CBR_PROBE && this.odd) this.widen()
    }
    return length <= this.slot ? this.slot : 0
  }
}

/** How long a packet of Opus sounds, from its first bytes; 0 when they make no sense. */
export function opusPacketMs(packet: Uint8Array): number {
  if (!packet.length) return 0
  const kind = packet[0]! >> 3
  const size = kind < 12 ? [10, 20, 40, 60][kind & 3]! : kind < 16 ? [10, 20][kind & 1]! : [2.5, 5, 10, 20][kind & 3]!
  const code = packet[0]! & 3
  const count = code === 0 ? 1 : code < 3 ? 2 : (packet[1] ?? 0) & 63
  const ms = size * count
  return ms <= 120 ? ms : 0
}
