/** Files that are read at the start, and again whenever they change. */
import { watchFile } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { Relay } from './relay.ts'

const LOOK_MS = 1000

export interface Followed {
  /** The lines of all relays: a network grows by one line in one file. */
  links?: string
  /** The first block of the network's registry of names. */
  genesis?: string
  /** A certificate and its key. They are made anew every few weeks, one file after the other. */
  cert?: string
  key?: string
}

export async function follow({ links, genesis, cert, key }: Followed, relay: Relay, log: (line: string) => void): Promise<void> {
  if (links) await followFile('links', links, log, async (bytes) => {
    const lines = linesIn(bytes.toString())
    // It may be about to be written. What waits for the relays in it would be lost.
    if (!lines.length) throw new Error(`${links} names no relay. No link was changed.`)
    await relay.link(lines).catch((error: Error) => {
      throw new Error(`${error.message} No link was changed.`)
    })
  })
  if (cert && key) {
    const certify = async () => relay.certify({ cert: await readFile(cert), key: await readFile(key) })
    for (const file of [cert, key]) await followFile('certificate', file, log, certify)
  }
  // Last: a registry waits for as long as its disk fails.
  if (genesis) await followFile('genesis', genesis, log, (bytes) => relay.names(new Uint8Array(bytes)))
}

export const linesIn = (text: string): string[] =>
  text.split('\n').map((line) => line.trim()).filter((line) => line && !line.startsWith('#'))

/** What cannot be read changes nothing. */
async function followFile(name: string, file: string, log: (line: string) => void, take: (bytes: Buffer) => Promise<void>): Promise<void> {
  let isMissing = false
  const read = async () => {
    try {
      await take(await readFile(file))
    } catch (error) {
      // It may be written later.
      const isAbsent = (error as NodeJS.ErrnoException).code === 'ENOENT'
      if (!isAbsent) log(`${name}: ${(error as Error).message}`)
      else if (!isMissing) log(`${name}: there is no ${file} yet. It is read as soon as it is there.`)
      isMissing = isAbsent
    }
  }
  watchFile(file, { interval: LOOK_MS }, () => void read())
  await read()
}
