/** WebM and Matroska files are elements in elements. One that may not stay becomes a Void of its own size. */
import { _vsU32 } from '../bytes.ts'
import { _VS_MAX_DEPTH, _vsNote, _vsW, _vsWb, _vsZ, _vsZb, countNode, type Nodes, type Patches } from './plan.ts'
import { _vsFail } from './refusal.ts'

export const _VE = {
  EBML: 0x1a45dfa3, SEG: 0x18538067, SEEKHEAD: 0x114d9b74, INFO: 0x1549a966, TRACKS: 0x1654ae6b, CLUSTER: 0x1f43b675, CUES: 0x1c53bb6b,
  VOID: 0xec, CRC: 0xbf, ENTRY: 0xae, SBLOCK: 0xa3, BGROUP: 0xa0, BLOCK: 0xa1,
} as const

export interface ElementHeader {
  id: number
  /** Length of the header, and of the payload: -1 when the file doesn't say. */
  hd: number
  len: number
}
export interface ElementRef extends ElementHeader {
  i: number
  end: number
}

/** The length of a number from its first byte; 9 for none. */
export const _vsVlen = (x: number): number => Math.clz32(x) - 23

/** -1 when there is none. */
export function _vsVint(b: Uint8Array, i: number): number {
  const length = _vsVlen(b[i] ?? 0)
  if (length > 8 || i + length > b.length) return -1
  let value = b[i]! & (0xff >> length)
  for (let at = 1; at < length; at++) value = value * 256 + b[i + at]!
  return value
}

export function _vsEl(b: Uint8Array, i: number): ElementHeader | undefined {
  const idLength = _vsVlen(b[i] ?? 0)
  const at = i + idLength
  if (idLength > 4 || at >= b.length) return undefined
  const sizeLength = _vsVlen(b[at]!)
  if (sizeLength > 8 || at + sizeLength > b.length) return undefined
  const ones = 0xff >> sizeLength
  const isUnknown = (b[at]! & ones) === ones && b.subarray(at + 1, at + sizeLength).every((byte) => byte === 0xff)
  const len = isUnknown ? -1 : _vsVint(b, at)
  if (len > Number.MAX_SAFE_INTEGER) return undefined
  return { id: _vsU32(b, i) >>> (32 - 8 * idLength), hd: idLength + sizeLength, len }
}

export function _vsEbmlKids(nodes: Nodes, b: Uint8Array, i0: number, i1: number, depth: number): ElementRef[] {
  if (depth > _VS_MAX_DEPTH) _vsFail('too-deep')
  const kids: ElementRef[] = []
  for (let i = i0; i < i1;) {
    const element = _vsEl(b, i)
    const end = element ? i + element.hd + element.len : Infinity
    if (!element || element.len < 0 || end > i1) return _vsFail('bad-element')
    countNode(nodes, 'too-many-elements')
    kids.push({ ...element, i, end })
    i = end
  }
  return kids
}

/** The whole number that an element holds; `absent` without one. */
export function elementNumber(b: Uint8Array, k: ElementRef | undefined, absent = 0): number {
  if (!k) return absent
  let value = 0
  for (let at = k.i + k.hd; at < k.end; at++) value = value * 256 + b[at]!
  return value
}

export function elementText(b: Uint8Array, k: ElementRef | undefined): string {
  return k ? String.fromCharCode(...b.subarray(k.i + k.hd, Math.min(k.end, k.i + k.hd + 4096))).replace(/\0+$/, '') : ''
}

/** What stands before the zeros of a Void that fills exactly `L` bytes. */
function _vsVoidHdr(L: number): Uint8Array {
  let n = 1
  while (L - 1 - n > 2 ** (7 * n) - 2) n++
  const header = new Uint8Array(1 + n)
  for (let at = n, size = L - 1 - n; at > 0; at--, size = Math.floor(size / 256)) header[at] = size % 256
  header[0] = _VE.VOID
  header[1]! |= 0x80 >> (n - 1)
  return header
}

/** Without a loaded buffer nothing is compared, and `i` counts from the start of the file. */
export function _vsVoidAt(P: Patches, b: Uint8Array | undefined, A: number, i: number, L: number, label?: string): boolean {
  const header = _vsVoidHdr(L)
  const rest = L - header.length
  let changed = true
  if (b) {
    const named = _vsWb(P, b, A, i, header)
    changed = _vsZb(P, b, A, i + header.length, rest) || named
  } else {
    _vsW(P, A + i, header)
    _vsZ(P, A + i + header.length, rest)
  }
  if (changed && label) _vsNote(P, label)
  return changed
}

/**
 * Leaves a loaded parent only the children it may have. A checksum over anything changed goes too. `onOther` answers true
 * for a child that it dealt with itself.
 */
export function _vsParent(
  P: Patches, b: Uint8Array, A: number, m: ElementRef, depth: number, keep: ReadonlySet<number>, label: string,
  onKeep: (k: ElementRef) => void = () => {}, onOther: (k: ElementRef) => boolean = () => false,
): boolean {
  const before = P.patches.length
  let crc: ElementRef | undefined
  for (const k of _vsEbmlKids(P.nodes, b, m.i + m.hd, m.end, depth)) {
    if (k.id === _VE.CRC) crc = k
    else if (k.id === _VE.VOID) _vsZb(P, b, A, k.i + k.hd, k.len)
    else if (keep.has(k.id)) onKeep(k)
    else if (!onOther(k)) _vsVoidAt(P, b, A, k.i, k.end - k.i, `${label}/0x${k.id.toString(16)}`)
  }
  const changed = P.patches.length > before
  if (crc && changed) _vsVoidAt(P, b, A, crc.i, crc.end - crc.i)
  return changed
}
