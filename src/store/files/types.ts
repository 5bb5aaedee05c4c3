/** Bitmaps only: a drawing in SVG can carry a script. */
export const INLINE_IMG: ReadonlySet<string> = new Set([
  'image/png', 'image/jpeg', 'image/jpg', 'image/gif', 'image/webp', 'image/bmp', 'image/x-icon', 'image/avif',
])

const PLAIN = 'application/octet-stream'

/**
 * The type under which the browser may hold a file. Its sender chose the name of the type, and an address of this page that
 * opens as a document would run as the page itself.
 */
export function safeType(mime: string | undefined): string {
  const type = String(mime ?? '').toLowerCase().split(';')[0]!.trim()
  return INLINE_IMG.has(type) || /^(?:audio|video)\/[a-z0-9.+-]+$/.test(type) ? type : PLAIN
}
