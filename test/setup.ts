/** Builds the deployed page once for all browser tests; each world adds its own relays to a copy. */
import { generateKeyPairSync } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { buildFiles } from '../scripts/deploy.ts'
import { publicHalf } from '../scripts/release.ts'
import type { Built } from './world.ts'

declare module 'vitest' {
  interface ProvidedContext {
    built: Built
  }
}

export default async function setup({ provide }: TestProject): Promise<() => void> {
  const folder = mkdtempSync(join(tmpdir(), 'zelna-built-'))
  const releaseKey = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }) as string
  process.env.ZELNA_RELEASE_PUB = publicHalf(releaseKey)
  // Libraries look at it: a page for developers is larger and slower than the one that people get.
  const { NODE_ENV } = process.env
  process.env.NODE_ENV = 'production'
  const startFiles = await buildFiles(folder)
  process.env.NODE_ENV = NODE_ENV
  provide('built', { folder, startFiles, releaseKey })
  return () => rmSync(folder, { recursive: true, force: true })
}
