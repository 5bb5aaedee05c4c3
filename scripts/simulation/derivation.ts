/** In place of `src/core/argon2.ts`: a shared secret takes a second and 64 MB on purpose, which a simulation doesn't have. */
import { createHash } from 'node:crypto'
import type { Argon2idInput } from '../../src/core/argon2.ts'

export const deriveArgon2id = ({ password, salt }: Argon2idInput): Uint8Array =>
  new Uint8Array(createHash('sha256').update(password).update(salt).digest())
