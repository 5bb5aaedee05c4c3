/** What files by mail ask of groups and of videos, which stand below them. */
import type { Message, PeerKey } from '../state/types.ts'
import type { Gone, OutRecord } from './types.ts'

export interface FilesPorts {
  /** Hands the link to every member. The phase is set, and set back, by whoever saves it with the frames. */
  groupLink(record: OutRecord, fm: string): Promise<Gone | 'wait' | null>
  /** Every member still in the group has reported that the file arrived. */
  groupGot(record: OutRecord): boolean
  /** A video that somebody sent: whether it comes unasked is not decided here. */
  videoOffered(message: Message, from: PeerKey): void
}
export const ports: FilesPorts = {
  groupLink: async () => 'gone',
  groupGot: () => false,
  videoOffered() {},
}
export function plugFiles(real: Partial<FilesPorts>): void {
  Object.assign(ports, real)
}
