import { chmod, open, readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { enc, HEX32, hex, unhex } from '../src/base/bytes.ts'
import { ed25519Public, hkdfSha256, x25519Public } from '../src/core/index.ts'

export interface Keys {
  secret: Uint8Array
  publicKey: Uint8Array
  /** By which it signs for the registry of names. Made from the same secret, so that one file is all there is to keep. */
  vote: { secret: Uint8Array; publicKey: Uint8Array }
}

/**
 * The static key of a relay: made at its first start, and from then on what clients know it by. A damaged file is never
 * replaced, since every client would take the relay for another one.
 */
export async function relayKeys(
  folder: string, isNew: boolean, random: (length: number) => Uint8Array, log: (line: string) => void,
): Promise<Keys> {
  const file = join(folder, 'relay.key')
  const known = await readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return undefined
    throw error
  })
  if (known === undefined) {
    await write(file, hex(random(32)))
    // A disk that is not mounted, or a slip in the name of the folder, looks just like a new relay: so the folder is named.
    log(isNew ? `New relay in ${folder}. Keep its relay.key: clients know the relay by it.`
      : `New key in ${folder}, where the old one is missing: clients that know this relay by that one will refuse it.`)
  }
  const text = (known ?? (await readFile(file, 'utf8'))).trim()
  if (!HEX32.test(text)) {
    throw new Error(`${file} is not a relay key; put back the one that was there, or remove it for a new one`)
  }
  return keysFrom(unhex(text))
}

/** All keys of a relay follow from the one that it keeps. */
export function keysFrom(secret: Uint8Array): Keys {
  const vote = hkdfSha256(secret, new Uint8Array(0), enc('vote'), 32)
  return { secret, publicKey: x25519Public(secret), vote: { secret: vote, publicKey: ed25519Public(vote) } }
}

/** Whole or not at all, and readable by the relay's own user only. */
async function write(file: string, text: string): Promise<void> {
  const draft = `${file}.new`
  const handle = await open(draft, 'w', 0o600)
  try {
    await handle.writeFile(`${text}\n`)
    await handle.sync()
  } finally {
    await handle.close()
  }
  await chmod(draft, 0o600)
  await rename(draft, file)
}
