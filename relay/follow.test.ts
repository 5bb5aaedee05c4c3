import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { unwatchFile } from 'node:fs'
import { expect, test } from 'vitest'
import { waits } from '../src/base/time.ts'
import { follow } from './follow.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { chainId, writeGenesis } from '../src/registry/index.ts'
import { startRelay, type Relay } from './index.ts'
import { storeOf } from './names/older.ts'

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

test('a registry whose disk never opens holds up no other file, and a file that is none ends nothing', async () => {
  await coreInit()
  const data = await mkdtemp(join(tmpdir(), 'zelna-follow-'))
  const log: string[] = []
  waits.scale = 0.01
  const relay = await startRelay({ data, name: 'r1.example.org', port: false, log: (line) => log.push(line) })
  try {
    const [broken, next] = [1, 2].map((port) =>
      writeGenesis({ now: Date.now() / 1000, stations: [{ key: randomBytes(32), voteKey: randomBytes(32), operator: 'a', host: 'a', port, keepMailDays: 30 }] })) as [Uint8Array, Uint8Array]
    await writeFile(storeOf(join(data, 'names'), chainId(broken)), 'no folder')
    void relay.names(broken)
    await expect(relay.names(next.slice(0, 100))).rejects.toThrow()
    await relay.names(next)
    expect(log.join()).toContain('takes part')
  } finally {
    waits.scale = 1
    await relay.stop()
    await rm(data, { recursive: true })
  }
})
