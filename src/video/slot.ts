/**
 * The one video that is held decrypted. Whoever asks for it while it is put together shares the work; who asks for another
 * ends it, unless somebody saves it: then it goes on beside, and is held no longer than that takes.
 */
import { vidSniffMime } from '../media/index.ts'
import type { VidSource } from './source.ts'

export interface Slot {
  key: string
  fid: string | null
  blob: Blob
  /** What the container is by its own bytes; null for none that a player may see. */
  type: string | null
  /** Empty for one that is only saved. */
  url: string
}
interface Lease {
  key: string
  listeners: ((part: number) => void)[]
  /** Somebody saves it: neither a closed viewer nor another video ends it. A lock does. */
  held: boolean
  slot: Promise<Slot | null>
}

const HEAD = 64

export let VID_SLOT: Slot | null = null
export let VID_SLOT_P: Lease | null = null
const aside = new Set<Lease>()

export const heldSlot = ({ key }: VidSource): Slot | null => (VID_SLOT?.key === key ? VID_SLOT : null)

export function vidSlot(src: VidSource, onProg?: (part: number) => void, held = false): Promise<Slot | null> {
  const there = heldSlot(src)
  if (there) return Promise.resolve(there)
  if (VID_SLOT_P?.key !== src.key) {
    vidSlotFree()
    if (VID_SLOT_P?.held) aside.add(VID_SLOT_P)
    const lease: Lease = { key: src.key, listeners: [], held, slot: Promise.resolve(null) }
    VID_SLOT_P = lease
    lease.slot = assemble(src, lease).catch(() => null).finally(() => {
      if (VID_SLOT_P === lease) VID_SLOT_P = null
      aside.delete(lease)
    })
  }
  const lease = VID_SLOT_P
  if (onProg) lease.listeners.push(onProg)
  lease.held ||= held
  return lease.slot
}

async function assemble(src: VidSource, lease: Lease): Promise<Slot | null> {
  const goesOn = (): boolean => VID_SLOT_P === lease || aside.has(lease)
  const blob = await src.blob((part) => {
    for (const tell of lease.listeners) tell(part)
    return goesOn()
  })
  if (!blob || !goesOn()) return null
  const type = vidSniffMime(new Uint8Array(await blob.slice(0, HEAD).arrayBuffer()))
  if (!goesOn()) return null
  // A slice of all of it carries the true type, and copies nothing.
  const typed = type ? blob.slice(0, blob.size, type) : blob
  const made = { key: src.key, fid: src.fid(), blob: typed, type }
  return aside.has(lease) ? { ...made, url: '' } : (VID_SLOT = { ...made, url: URL.createObjectURL(typed) })
}

/** The viewer was the only one who waited for it. */
export function vidSlotStop({ key }: VidSource): void {
  if (VID_SLOT_P?.key === key && !VID_SLOT_P.held) VID_SLOT_P = null
}

/** Whoever still writes it to a file has its own hold on the bytes. */
export function vidSlotFree(): void {
  if (VID_SLOT) URL.revokeObjectURL(VID_SLOT.url)
  VID_SLOT = null
}

export function forgetSlot(fid?: string): void {
  if (fid === undefined) {
    VID_SLOT_P = null
    aside.clear()
  }
  if (fid === undefined || VID_SLOT?.fid === fid) vidSlotFree()
}
