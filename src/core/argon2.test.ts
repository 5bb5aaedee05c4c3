/*
 * Checks the derivation against one known answer, then holds the embedded text of the WebAssembly
 * module to the file in the installed package. The second test is also the generator: run with -u,
 * it writes the very module that the derivation imports.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { hex } from '../base/bytes.ts'
import { deriveArgon2id } from './argon2.ts'

const bytes = (length: number, value: number) => new Uint8Array(length).fill(value)

test('derives what RFC 9106 gives for its inputs', () => {
  const tag = deriveArgon2id({
    password: bytes(32, 1), salt: bytes(16, 2), secret: bytes(8, 3), data: bytes(12, 4), memoryKiB: 32, passes: 3, lanes: 4,
  })
  expect(hex(tag)).toBe('0d640df58d78766c08c037a34a8b53c9d01ef0452d75b65eb52520e96b01e659')
})

test('carries exactly the code of the installed package (npx vitest run src/core/argon2.test.ts -u renews it)', async () => {
  const folder = join(dirname(createRequire(import.meta.url).resolve('argon2id')), 'dist')
  const text = (file: string) => {
    // Base64 has no line breaks, so the pattern cuts it into pieces of 110 characters with a
    // shorter rest.
    const lines = readFileSync(join(folder, file)).toString('base64').match(/.{1,110}/g)!
    return lines.map((line) => `  '${line}'`).join(' +\n')
  }
  await expect(
    `/** Compiled code of the argon2id package, dist/no-simd.wasm. Written by argon2.test.ts. */\nexport const CODE =\n${text('no-simd.wasm')}\n`,
  ).toMatchFileSnapshot('./argon2-code.ts')
})
