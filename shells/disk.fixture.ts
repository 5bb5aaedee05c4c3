import * as disk from 'node:fs'
import type { Disk } from './vault-file.ts'

/** The disk until the power goes: at the given step, which may be half done, and for good. */
export function failing(after: number): Disk {
  let left = after
  const cut = (name: string, step: (...all: never[]) => unknown) => (...all: never[]) => {
    if (left-- > 0) return step(...all)
    const [file, bytes] = all as unknown as [number, Uint8Array]
    if (left === -1 && name === 'writeSync') disk.writeSync(file, bytes, 0, bytes.length >> 1)
    throw new Error('no power')
  }
  return Object.fromEntries(Object.entries(disk).map(([name, step]) => [name, typeof step === 'function' ? cut(name, step as never) : step])) as unknown as Disk
}
