/** State that only the core writes and reads, as bytes that the client keeps sealed. */
import { encode, Reader, WireError, type Field } from '../wire/index.ts'

const VERSION = 1

export interface Blob<T> {
  write(value: T): Uint8Array
  /** Views. Throws unless every byte belongs to it. */
  read(from: Uint8Array): T
}

export function blob<T>(what: string, layout: Field<T>): Blob<T> {
  const versioned: Field<T> = {
    least: layout.least + 1,
    write(to, value) {
      to.byte(VERSION)
      layout.write(to, value)
    },
    read(from) {
      if (from.byte() !== VERSION) throw new WireError('another version')
      return layout.read(from)
    },
  }
  return {
    write: (value) => encode(versioned, value),
    read(from) {
      const reader = new Reader(from)
      try {
        const value = versioned.read(reader)
        if (!reader.left) return value
      } catch (error) {
        if (!(error instanceof WireError)) throw error
      }
      throw new Error(`core: not a readable ${what}`)
    },
  }
}
