/** Names and types of files as others state them, and what may be made of them. */

/** What the client plays. */
const VID_PLAY_MIMES = new Set([
  'video/mp4', 'video/quicktime', 'video/x-m4v', 'video/3gpp', 'video/3gpp2', 'video/webm', 'video/x-matroska',
])
/** What names a container of videos. Not video/mp2t: some systems call program texts so. */
const VID_DECL_MIMES = new Set([
  ...VID_PLAY_MIMES, 'video/x-msvideo', 'video/avi', 'video/x-ms-wmv', 'video/x-ms-asf', 'video/x-flv', 'video/mpeg', 'video/ogg',
])
const VID_TYPE_EXT: Record<string, string> = {
  'video/mp4': 'mp4', 'video/quicktime': 'mov', 'video/webm': 'webm', 'video/x-matroska': 'mkv',
}

export const vidBaseMime = (m: string | null | undefined): string => (m ?? '').split(';')[0]!.trim().toLowerCase()
export const isDeclaredVideo = (mime: string): boolean => VID_DECL_MIMES.has(vidBaseMime(mime))

/** Whether a file of a message is shown and handled as a video; notes that were recorded in the chat are not. */
export const vidIsVideo = (f: { mime?: string; vnote?: unknown; voice?: unknown } | null | undefined): boolean =>
  !!f && !f.vnote && !f.voice && VID_PLAY_MIMES.has(vidBaseMime(f.mime))

/** Nothing invisible that turns the reading direction, nothing that means a folder. */
export function vidCleanName(s: unknown): string {
  return String(s ?? '')
    // eslint-disable-next-line no-control-regex
    .replace(/[\u0000-\u001f\u007f-\u009f\u200b-\u200f\u2028-\u202e\u2066-\u2069\ufeff]/g, '')
    .replace(/[\\/:*?"<>|]+/g, '_')
    .trim()
}

/** The peer's name with the extension of what the bytes are. */
export function vidSaveName(name: unknown, type: string): string {
  const ext = Object.hasOwn(VID_TYPE_EXT, type) ? VID_TYPE_EXT[type]! : 'mp4'
  const base = vidCleanName(name).replace(/\.[a-z0-9]{1,5}$/i, '').replace(/^\.+/, '').slice(0, 120).trim()
  return `${base || 'video'}.${ext}`
}
