/**
 * Argon2id (RFC 9106) from the argon2id package. Its compiled code travels as text inside this module: whoever has
 * verified the module has verified it too, and no thread fetches anything. Each derivation works in memory of its own,
 * up to a gigabyte, which the page gets back; the core's other memory never grows by it.
 */
import argon2id from 'argon2id/lib/argon2id.js'
import { CODE } from './argon2-code.ts'

export interface Argon2idInput {
  password: Uint8Array
  salt: Uint8Array
  memoryKiB: number
  passes: number
  lanes: number
  length?: number
  secret?: Uint8Array
  data?: Uint8Array
}

const PAGE = 65536
/** The package's code asks for at least so many pages, and needs a little more than the blocks themselves. */
const LEAST_PAGES = 1040
const EXTRA_BYTES = 16384

/** The package's form for vectors takes as long as this one, and newer engines. */
const instantiate = (memory: WebAssembly.Memory): WebAssembly.Instance =>
  new WebAssembly.Instance(new WebAssembly.Module(Uint8Array.from(atob(CODE), (c) => c.charCodeAt(0))), { env: { memory } })

export function deriveArgon2id(input: Argon2idInput): Uint8Array {
  const used = input.memoryKiB * 1024 + EXTRA_BYTES
  const memory = new WebAssembly.Memory({ initial: Math.max(LEAST_PAGES, Math.ceil(used / PAGE)), maximum: 65536 })
  try {
    return argon2id({
      // The package refuses an empty password but takes an absent one, which hashes the same.
      password: input.password.length ? input.password : undefined,
      salt: input.salt,
      memorySize: input.memoryKiB,
      passes: input.passes,
      parallelism: input.lanes,
      tagLength: input.length ?? 32,
      secret: input.secret,
      ad: input.data,
    }, { memory, instance: instantiate(memory) })
  } finally {
    new Uint8Array(memory.buffer, 0, used).fill(0)
  }
}
