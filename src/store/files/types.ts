import { INLINE_IMG } from '../../chats/index.ts'

const PLAIN = 'application/octet-stream'

/**
 * The type under which the browser may hold a file. Its sender chose the name of the type, and an address of this page that
 * opens as a document would run as the page itself.
 */
export function safeType(mime: string | undefined): string {
  const type = String(mime ?? '').toLowerCase().split(';')[0]!.trim()
  return INLINE_IMG.has(type) || /^(?:audio|video)\/[a-z0-9.+-]+$/.test(type) ? type : PLAIN
}
