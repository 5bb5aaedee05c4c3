import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { publicHalf } from '../../scripts/release.ts'
import { Chip } from '../../shells/android/chip.ts'
import { Engine } from '../../shells/android/engine.ts'
import { EnginePolicy } from '../../shells/android/policy.ts'
import { publish } from '../../shells/publish.ts'
import { Updater } from '../../shells/updater.ts'
import { nupNative } from '../updater/native.ts'
import type { Bridge } from './engine/link.ts'
import { useUpdater } from './updates.ts'

const home = mkdtempSync(join(tmpdir(), 'zelna-phone-'))
afterEach(() => {
  vi.unstubAllGlobals()
  rmSync(home, { recursive: true })
})

test("the phone's updater hears every word of a release over the bridge, and says what it lacks", async () => {
  const key = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }) as string
  const file = randomBytes(2500)
  publish(join(home, 'release'), key, { seq: 1, version: '99.0.0' }, { android: file }, 1000)
  const read = (name: string) => new Uint8Array(readFileSync(join(home, 'release', name)))
  const updater = new Updater(join(home, 'phone'), 'android', publicHalf(key))
  const engine = new Engine(new EnginePolicy(join(home, 'network'), new Chip(join(home, 'chip'))), updater)
  const bridge: Bridge = { postMessage: (message) => queueMicrotask(() => engine.take(typeof message === 'string' ? message : Buffer.from(message).toString('base64'))), onmessage: null }
  engine.send = (data) => queueMicrotask(() => bridge.onmessage?.({ data }))
  vi.stubGlobal('zelnaNative', bridge)
  useUpdater()

  expect(await nupNative.offer(new Uint8Array(0), new Uint8Array(0))).toEqual({ error: 'sig' })
  const free = updater.machine.free
  updater.machine.free = () => 500
  expect(await nupNative.offer(read('native.json'), read('native.sig'))).toEqual({ error: 'space', need: 2000 })
  updater.machine.free = free
  const { file: name = '' } = await nupNative.offer(read('native.json'), read('native.sig'))
  expect(await nupNative.table(read('android.table'), name)).toMatchObject({ state: 'download', total: 3, got: 0 })
  expect(await nupNative.chunk(file.subarray(0, 1000), 1, name)).toEqual({ error: 'bad-chunk' })
  for (const at of [2, 0, 1]) await nupNative.chunk(file.subarray(at * 1000, at * 1000 + 1000), at, name)
  expect(await nupNative.finish()).toMatchObject({ version: '99.0.0', size: 2500 })
  expect(await nupNative.install('en')).toEqual({})
  expect(await nupNative.status()).toMatchObject({ name: '99.0.0', install: { state: 'ok' } })
})
