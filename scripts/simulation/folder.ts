/**
 * The folders in which relays keep the bytes of files, in memory: a real disk answers in its own time, and the same seed would
 * play another story. All else that a relay keeps as files stays on the disk.
 */
import * as disk from 'node:fs/promises'

const held = new Map<string, Uint8Array>()
/** Mailboxes of files that relays below this folder hold. */
export const heldBelow = (folder: string): number => [...held.keys()].filter((path) => path.startsWith(folder)).length

const isOurs = (path: unknown): path is string => /[\\/]files(?:[\\/]|$)/.test(String(path))
const missing = (): Error => Object.assign(new Error('no such file'), { code: 'ENOENT' })

function handleOf(path: string): object {
  return {
    stat: async () => ({ size: held.get(path)?.length ?? 0 }),
    async write(bytes: Uint8Array, from: number, length: number, at: number) {
      const before = held.get(path) ?? new Uint8Array(0)
      const after = new Uint8Array(Math.max(before.length, at + length))
      after.set(before)
      after.set(bytes.subarray(from, from + length), at)
      // Erased meanwhile: the bytes go where no name leads.
      if (held.has(path)) held.set(path, after)
      return { bytesWritten: length }
    },
    async read(buffer: Uint8Array, _from: number, length: number, at: number) {
      const part = held.get(path)?.subarray(at, at + length) ?? new Uint8Array(0)
      buffer.set(part)
      return { buffer, bytesRead: part.length }
    },
    async datasync() {},
    async sync() {},
    async close() {},
  }
}

export const relayDisk = {
  ...disk,
  mkdir: async (path: string, how: object) => (isOurs(path) ? undefined : disk.mkdir(path, how)),
  // Nor has a store in memory any files to measure.
  readdir: async (path: string) => [...held.keys()].flatMap((name) => (isOurs(path) && name.startsWith(path) ? [name.slice(path.length + 1)] : [])),
  rm: async (path: string, how: object) => (isOurs(path) ? void held.delete(path) : disk.rm(path, how)),
  statfs: async () => ({ bavail: 2 ** 20, bsize: 2 ** 20 }),
  async open(path: string, flags = 'r', mode?: number) {
    if (!isOurs(path)) return disk.open(path, flags, mode)
    if (flags === 'wx+') held.set(path, new Uint8Array(0))
    else if (!held.has(path) && !/[\\/]files$/.test(path)) throw missing()
    return handleOf(path)
  },
}
