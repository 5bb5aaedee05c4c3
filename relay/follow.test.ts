import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { unwatchFile } from 'node:fs'
import { expect, test } from 'vitest'
import { follow } from './follow.ts'
import type { Relay } from './index.ts'

test('a certificate is shown and followed also while the registry waits for its disk', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zelna-follow-'))
  const [genesis, cert, key] = ['genesis', 'cert', 'key'].map((name) => join(folder, name)) as [string, string, string]
  try {
    for (const file of [genesis, cert, key]) await writeFile(file, 'x')
    let shown = 0
    const relay = { names: () => new Promise(() => {}), certify: () => shown++ } as unknown as Relay
    void follow({ genesis, cert, key }, relay, () => {})
    await expect.poll(() => shown).toBe(2)
  } finally {
    for (const file of [genesis, cert, key]) unwatchFile(file)
    await rm(folder, { recursive: true })
  }
})
