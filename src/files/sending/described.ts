/** What a file says of itself, in the own bubble and to the other side. */
import type { FileRef } from '../../state/types.ts'
import type { FileKind, PreparedFile } from '../types.ts'

export const VN_VIEW_SECS = 30
export const secondsSeen = (as: Extract<FileKind, { kind: 'note' }>): number => Math.min(60, Math.max(10, as.vttl || VN_VIEW_SECS))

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
    name: file.name.slice(0, 200) || 'file', mime: file.mime, size: file.bytes.size, ttl, ...sizeOf(file),
    ...kindFields(as), ...(as?.kind === 'video' && { vid: 1 }),
    ...(as?.kind === 'note' && { vttl: secondsSeen(as) }),
  }
}
