/** The phone's "save as": a document of the phone's owner, which is there only once it is whole. */
import { appendFileSync, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { Refusal, type Methods } from '../bridge.ts'

/**
 * A handle lives from open to close or abort; while it is in `#open`, its bytes gather in
 * `<name>.part`.
 */
export class Documents {
  /** The next dialog is dismissed. */
  dismiss = false
  readonly #open = new Map<number, string>()
  #next = 1

  constructor(readonly folder: string) {}

  #part(h: number): string {
    const name = this.#open.get(h)
    // Closed and aborted handles end here too, so a late write is refused.
    if (name === undefined) throw new Refusal('arg')
    return join(this.folder, `${name}.part`)
  }

  readonly methods: Methods = {
    'ZelnaVault.exportOpen': ({ name }: { name: string }) => {
      if (this.dismiss) throw new Refusal('cancel')
      mkdirSync(this.folder, { recursive: true })
      // Folders in the name are cut off: `a/b.txt` gathers in `b.txt.part`. `#part` below needs
      // this entry.
      this.#open.set(this.#next, basename(name))
      // Writes append, so a leftover part is emptied first; a document without writes still has a
      // file to rename.
      writeFileSync(this.#part(this.#next), '')
      return { h: this.#next++ }
    },
    'ZelnaVault.exportWrite': ({ h, data }: { h: number; data: string }) => appendFileSync(this.#part(h), Buffer.from(data, 'base64')),
    'ZelnaVault.exportClose': ({ h }: { h: number }) => {
      // Both paths need the entry, so it goes last; if the rename throws, the handle can still be
      // aborted.
      renameSync(this.#part(h), join(this.folder, this.#open.get(h)!))
      this.#open.delete(h)
    },
    'ZelnaVault.exportAbort': ({ h }: { h: number }) => {
      // `has` comes first because `#part` throws on an unknown handle: aborting twice does
      // nothing.
      if (this.#open.has(h) && existsSync(this.#part(h))) rmSync(this.#part(h))
      this.#open.delete(h)
    },
  }
}
