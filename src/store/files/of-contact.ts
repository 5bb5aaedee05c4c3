/** Every file that went between two people, also what their archive holds. */
import { state } from '../../state/state.ts'
import type { FileRef, Message, PeerKey } from '../../state/types.ts'
import { archFind } from '../archive.ts'

/** The newest first. Only what lies on this device, and no voice notes: these are words. */
export async function collectContactFiles(key: PeerKey): Promise<Message[]> {
  const found = new Map<string, Message>()
  const look = (m: Message): void => {
    if (m.file?.id && !m.file.voice) found.set(m.id, m)
  }
  await archFind(key, (m) => {
    look(m)
    return false
  })
  // Last, for a message may have moved to the archive meanwhile, and the one in memory is the newer.
  const c = state.contacts[key]
  for (const m of [...(c?._older ?? []), ...(c?.messages ?? [])]) look(m)
  return [...found.values()].sort((a, b) => b.ts - a.ts)
}

const EXTENSIONS: Record<string, string> = {
  'image/png': 'png', 'image/jpeg': 'jpg', 'image/gif': 'gif', 'image/webp': 'webp', 'application/pdf': 'pdf', 'application/zip': 'zip',
  'audio/ogg': 'ogg', 'video/mp4': 'mp4', 'video/webm': 'webm', 'text/plain': 'txt',
}

export const fileExt = ({ name = '', mime = '' }: FileRef): string =>
  /\.([a-z0-9]{1,8})$/i.exec(name)?.[1]?.toLowerCase() ?? EXTENSIONS[mime.toLowerCase()] ?? 'bin'
