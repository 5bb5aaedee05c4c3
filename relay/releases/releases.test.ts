import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { gConcat, hex } from '../../src/base/bytes.ts'
import { coreInit, randomBytes, sha256 } from '../../src/core/index.ts'
import { Caller, keyOf } from '../caller.ts'
import { startRelay } from '../index.ts'

let folder: string
beforeEach(async () => {
  await coreInit()
  folder = await mkdtemp(join(tmpdir(), 'zelna-release-'))
})
afterEach(() => rm(folder, { recursive: true }))

async function publish() {
  const [file, table] = [randomBytes(150_001), randomBytes(96)]
  const one = { file: hex(sha256(file)), table: hex(sha256(table)), size: file.length, chunk: 65_000 }
  const json = Buffer.from(JSON.stringify({ epoch: 1, seq: 7, android: one }))
  const signature = randomBytes(64)
  for (const [name, bytes] of Object.entries({ 'native.json': json, 'native.sig': signature, 'client.apk': file, 'client.table': table })) {
    await writeFile(join(folder, name), bytes)
  }
  return { file, table, json, signature }
}

test('a release is handed out byte for byte, to whoever has another one, and only without a name', async () => {
  const { file, table, json, signature } = await publish()
  const relay = await startRelay({ port: false, releases: folder })
  const caller = await Caller.connect(relay.connect(), keyOf(relay.line))
  const none = new Uint8Array(16)
  expect(await caller.ask({ kind: 'ReleaseManifest', have: none })).toEqual({ kind: 'Error', text: 'anon only' })
  await caller.ask({ kind: 'Hello', anonymous: true })
  const id = sha256(json).slice(0, 16)
  const version = await caller.ask({ kind: 'Version', version: { major: 0, minor: 1, patch: 0 }, platform: 1 })
  expect(version).toMatchObject({ release: { sequence: 7, epoch: 1, id } })
  expect(version.kind === 'Version' && version.capabilities & 1n).toBe(1n)
  expect(await caller.ask({ kind: 'ReleaseManifest', have: none })).toMatchObject({ manifest: { json: new Uint8Array(json), signature } })
  expect(await caller.ask({ kind: 'ReleaseManifest', have: id })).toMatchObject({ manifest: undefined })

  const chunk = async (of: Uint8Array, index: number) => {
    const answer = await caller.ask({ kind: 'ReleaseChunk', file: sha256(of), index })
    expect(answer).toMatchObject({ file: sha256(of), index })
    return answer.kind === 'ReleaseChunk' ? answer.data?.slice() : undefined
  }
  expect(gConcat(...(await Promise.all([0, 1, 2].map((index) => chunk(file, index)))).map((part) => part!))).toEqual(file)
  expect(await chunk(table, 0)).toEqual(table)
  expect(await chunk(file, 3)).toBeUndefined()
  expect(await chunk(json, 0)).toBeUndefined()
  await relay.stop()
})

test('a folder whose files are not those of its manifest stops the start, with a reason', async () => {
  await publish()
  await writeFile(join(folder, 'client.apk'), randomBytes(150_001))
  await expect(startRelay({ port: false, releases: folder })).rejects.toThrow(/lacks 1 of the files/)
})
