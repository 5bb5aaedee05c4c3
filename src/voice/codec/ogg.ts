/** The container of a recording (RFC 3533, RFC 7845): packets in pages, two of them in front that say what follows. */
import { enc, gConcat } from '../../base/bytes.ts'

const PAGE_HEAD = 27
const PAGE_PARTS = 255
const FIRST = 2
const LAST = 4
const GOES_ON = 1

// ── Writing ──────────────────────────────────────────────────────────────────────────────────────────────────────

const CRC = Uint32Array.from({ length: 256 }, (_, byte) => {
  let sum = byte << 24
  for (let bit = 0; bit < 8; bit++) sum = (sum << 1) ^ (sum < 0 ? 0x04c11db7 : 0)
  return sum
})
function checksum(page: Uint8Array): number {
  let sum = 0
  for (const byte of page) sum = (sum << 8) ^ CRC[(sum >>> 24) ^ byte]!
  return sum >>> 0
}

/** A packet is cut into parts of 255 bytes; a shorter one ends it. */
function partsOf(packet: Uint8Array): number[] {
  return [...Array<number>(Math.floor(packet.length / 255)).fill(255), packet.length % 255]
}

export class OggWriter {
  private readonly pages: Uint8Array[] = []
  private readonly serial = crypto.getRandomValues(new Uint32Array(1))[0]!
  private packets: Uint8Array[] = []
  private parts: number[] = []
  /** Samples up to the end of the last packet, those that a player leaves out among them. */
  private played = 0

  /** `lead`: how many samples a player leaves out at the start. */
  constructor(private readonly lead: number, rate: number) {
    const head = new DataView(new ArrayBuffer(19))
    new Uint8Array(head.buffer).set(enc('OpusHead'))
    head.setUint8(8, 1)
    head.setUint8(9, 1)
    head.setUint16(10, lead, true)
    head.setUint32(12, rate, true)
    this.add(new Uint8Array(head.buffer), 0)
    this.endPage(FIRST)
    const maker = enc('Zelna')
    this.add(gConcat(enc('OpusTags'), Uint8Array.of(maker.length, 0, 0, 0), maker, new Uint8Array(4)), 0)
    this.endPage(0)
  }

  add(packet: Uint8Array, samples: number): void {
    const parts = partsOf(packet)
    if (this.parts.length + parts.length > PAGE_PARTS) this.endPage(0)
    this.packets.push(packet)
    this.parts.push(...parts)
    this.played += samples
  }

  /** `samples`: how many were recorded. What the last packet holds beyond is left out, too. */
  finish(samples: number): Uint8Array {
    this.played = this.lead + samples
    this.endPage(LAST)
    return gConcat(...this.pages)
  }

  private endPage(flags: number): void {
    const page = gConcat(new Uint8Array(PAGE_HEAD), Uint8Array.from(this.parts), ...this.packets)
    const head = new DataView(page.buffer)
    page.set(enc('OggS'))
    head.setUint8(5, flags)
    head.setBigUint64(6, BigInt(this.played), true)
    head.setUint32(14, this.serial, true)
    head.setUint32(18, this.pages.length, true)
    head.setUint8(26, this.parts.length)
    head.setUint32(22, checksum(page), true)
    this.pages.push(page)
    this.packets = []
    this.parts = []
  }
}

// ── Reading ──────────────────────────────────────────────────────────────────────────────────────────────────────

export interface OggSound {
  /** Samples to leave out at the start. */
  lead: number
  /** How many are to be played, when the file says it. */
  samples: number | undefined
  /** One at a time: a small file can hold hours. */
  packets: Iterable<Uint8Array>
}

/** Throws for anything but one stream of Opus. */
export function readOgg(bytes: Uint8Array): OggSound {
  const packets = packetsIn(bytes)
  const head = packets.next().value
  packets.next()
  if (!head || head.length < 19 || !says(head, 'OpusHead') || head[18] !== 0) throw new Error('not a recording in Opus')
  const lead = head[10]! | (head[11]! << 8)
  let end: number | undefined
  for (const page of pagesIn(bytes)) end = page.last ? Number(page.played) : undefined
  return { lead, samples: end === undefined ? undefined : Math.max(0, end - lead), packets }
}

interface Page {
  goesOn: boolean
  last: boolean
  played: bigint
  parts: Uint8Array
  body: Uint8Array
}

function* pagesIn(bytes: Uint8Array): Generator<Page, undefined> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  for (let at = 0; at + PAGE_HEAD <= bytes.length && says(bytes.subarray(at, at + 4), 'OggS');) {
    const flags = view.getUint8(at + 5)
    const parts = bytes.subarray(at + PAGE_HEAD, at + PAGE_HEAD + view.getUint8(at + 26))
    const from = at + PAGE_HEAD + parts.length
    const to = parts.reduce((sum, part) => sum + part, from)
    yield { goesOn: !!(flags & GOES_ON), last: !!(flags & LAST), played: view.getBigInt64(at + 6, true), parts, body: bytes.subarray(from, to) }
    at = to
  }
}

function* packetsIn(bytes: Uint8Array): Generator<Uint8Array, undefined> {
  let open: Uint8Array[] = []
  for (const { goesOn, parts, body } of pagesIn(bytes)) {
    if (!goesOn) open = []
    let from = 0
    let to = 0
    for (const part of parts) {
      to += part
      // Cut off in the middle: an empty packet would be taken for a lost one, and made up for.
      if (to > body.length) return
      if (part === 255) continue
      yield gConcat(...open, body.subarray(from, to))
      open = []
      from = to
    }
    if (from < to) open.push(body.subarray(from, to))
  }
}

const says = (bytes: Uint8Array, word: string): boolean => [...word].every((letter, at) => bytes[at] === letter.charCodeAt(0))
