/** Builds the deployed page once for all browser tests; each world adds its own relays to a copy. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { buildFiles } from '../scripts/deploy.ts'
import type { Built } from './world.ts'

declare module 'vitest' {
  interface ProvidedContext {
    built: Built
  }
}

export default async function setup({ provide }: TestProject): Promise<() => void> {
  const folder = mkdtempSync(join(tmpdir(), 'zelna-built-'))
  provide('built', { folder, startFiles: await buildFiles(folder) })
  return () => rmSync(folder, { recursive: true, force: true })
}
