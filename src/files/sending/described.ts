/** What a file says of itself, in the own bubble and to the other side. */
import type { FileRef } from '../../state/types.ts'
import type { FileKind, PreparedFile } from '../types.ts'

export const VN_VIEW_SECS = 30
export const secondsSeen = (as: Extract<FileKind, { kind: 'note' }>): number => Math.min(60, Math.max(10, as.vttl || VN_VIEW_SECS))

const NAME_CHARS = 200
const END_CHARS = 32
/** What is too long loses its middle: by its ending a file is opened. */
export function fitName(name: string): string {
  if (name.length <= NAME_CHARS) return name || 'file'
  // No letter is cut in two.
  const start = name.slice(0, NAME_CHARS - END_CHARS - 1).replace(/[\ud800-\udbff]$/, '')
  return `${start}…${name.slice(-END_CHARS).replace(/^[\udc00-\udfff]/, '')}`
}

export const shownFile = (file: PreparedFile): FileRef =>
  ({ name: file.name, mime: file.mime, size: file.bytes.size, ...sizeOf(file), ...kindFields(file.as) })

const sizeOf = ({ w, h }: PreparedFile): Pick<FileRef, 'w' | 'h'> => (w && h ? { w, h } : {})

function kindFields(as: FileKind | undefined): Partial<FileRef> {
  switch (as?.kind) {
    case 'voice': return { voice: true, dur: as.dur, wave: as.wave }
    case 'note': return { vnote: true, dur: as.dur }
    case 'video': return { vid: true, ...(as.dur && { dur: as.dur }), ...(as.th && { th: as.th }) }
    default: return {}
  }
}

/** What the other side learns of the file, in this order; the link is added when it goes. */
export function metaOf(file: PreparedFile, ttl = 0): Record<string, unknown> {
  const { as } = file
  return {
    name: fitName(file.name), mime: file.mime, size: file.bytes.size, ttl, ...sizeOf(file),
    ...kindFields(as), ...(as?.kind === 'video' && { vid: 1 }),
    ...(as?.kind === 'note' && { vttl: secondsSeen(as) }),
    // Older clients know no seconds: for them it is the chat's next longer time.
    ...(file.seconds && { ttl: file.seconds <= 30 ? 1 : 2, vttl: file.seconds }),
  }
}
