/** The one open editor: its photos, its tools, and the chat that was open when it opened. */
import { MAX_POST_TEXT } from '../../channels/index.ts'
import type { ContextKind, SendNotices } from './bake.ts'
import { PE_CAPTION_MAX, type Quality } from './limits.ts'
import { peEdited, type PeErrorCode, type PePhoto, type Rect, type StrokeWidth } from './photo.ts'

export interface EditorContext {
  /** Where the photos go, whatever is open by then. */
  kind: ContextKind
  key: string
}
export type DrawTool = 'brush' | 'marker' | 'arrow'

export interface PeState extends SendNotices {
  ctx: EditorContext
  photos: PePhoto[]
  cur: number
  quality: Quality
  caption: string
  /** As it was when the editor opened: what stood in the composer, if a caption can be as long. */
  caption0: string
  mode: 'preview' | 'crop' | 'draw' | 'mask' | 'text'
  tool: {
    draw: DrawTool
    mask: 'pixel' | 'fill'
    width: StrokeWidth
    /** Each tool remembers its own, as an index of `PE_COLORS`. */
    color: Record<DrawTool | 'text', number>
  }
  /** The frame being moved in crop mode. */
  cropLive: Rect | null
  /** Of the current photo's edits, or -1. */
  selText: number
  /** A send is preparing the batch; photo `busyI` of `busyN`. */
  busy: boolean
  busyI: number
  busyN: number
  /** What could not be read, and left the batch. */
  dropped: { name: string; code: PeErrorCode }[]
}

/** Nothing while the editor is closed. */
export let pe: PeState | null = null
/** Raised by every load and by closing: a load that ends under an older number throws its bitmap away. */
export let peSeq = 0

export const nextLoad = (): number => ++peSeq
export function openSession(session: PeState): void {
  pe = session
}
export function closeSession(): void {
  pe = null
  peSeq++
}

export const peNewState = (ctx?: EditorContext): PeState => ({
  ctx: ctx ?? { kind: 'none', key: '' }, photos: [], cur: 0, quality: 'sd', caption: '', caption0: '', mode: 'preview',
  tool: { draw: 'brush', mask: 'pixel', width: 'thin', color: { brush: 2, marker: 3, arrow: 2, text: 0 } },
  cropLive: null, selText: -1, busy: false, busyI: 0, busyN: 0, dropped: [], hdNoticed: false, rawNoticed: false,
})

/** In characters. To people the caption is a text of its own; in a channel it is all that the post says. */
export const captionMax = ({ ctx }: PeState): number => (ctx.kind === 'channel' ? MAX_POST_TEXT : PE_CAPTION_MAX)

export const peIsOpen = (): boolean => pe !== null
/** Closing would lose something. */
export const peDirty = (): boolean => pe !== null && (pe.caption !== pe.caption0 || pe.photos.some(peEdited))
