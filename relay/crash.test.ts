import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { gConcat, hex } from '../src/base/bytes.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { dayOf } from '../src/wire/index.ts'
import { Caller, dial, keyOf, TestFileBox, TestMailbox, TestQueue } from './caller.ts'

const MAIN = fileURLToPath(new URL('main.ts', import.meta.url))

let data: string
let child: ChildProcess
beforeEach(async () => {
  await coreInit()
  data = await mkdtemp(join(tmpdir(), 'zelna-crash-'))
})
afterEach(async () => {
  await kill()
  await rm(data, { recursive: true })
})

async function start(): Promise<string> {
  child = spawn(process.execPath, ['--import', 'tsx', MAIN, '--data', data, '--port', '0'], { stdio: ['ignore', 'pipe', 'inherit'] })
  const [line] = (await once(createInterface(child.stdout!), 'line')) as [string]
  return line
}

async function kill(): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return
  child.kill('SIGKILL')
  await once(child, 'exit')
}

test('killed under load, a relay still has every deposit it accepted, and offers again what nobody acknowledged', async () => {
  const line = await start()
  const relayKey = keyOf(line)
  const queue = new TestQueue(relayKey)
  const owner = await Caller.connect(dial(line), relayKey)
  await owner.ask(queue.register())
  await owner.ask(queue.deposit(randomBytes(200)))
  const handedOut = await owner.ask(queue.fetch(16_379, owner.nextId - 1))

  const accepted: { box: TestMailbox; envelope: Uint8Array }[] = []
  let isStopping = false
  const files = Array.from({ length: 4 }, () => ({ box: new TestFileBox(), chunks: [] as string[] }))
  const uploads = files.map(async ({ box, chunks }) => {
    const caller = await Caller.connect(dial(line), relayKey)
    while (!isStopping) {
      const envelope = box.envelope(dayOf(Date.now()), randomBytes(30_000))
      const answer = await caller.mail({ kind: 'Deposit', envelope }).catch(() => undefined)
      if (answer?.kind !== 'Ok') return
      chunks.push(hex(envelope))
    }
  })
  const load = Array.from({ length: 40 }, async () => {
    const caller = await Caller.connect(dial(line), relayKey)
    while (!isStopping) {
      const box = new TestMailbox()
      const envelope = box.envelope(dayOf(Date.now()), randomBytes(500))
      const answer = await caller.mail({ kind: 'Deposit', envelope }).catch(() => undefined)
      if (answer?.kind === 'Ok') accepted.push({ box, envelope })
      else return answer && expect(answer).toEqual({ kind: 'Refused', code: 6 })
    }
  })
  await expect.poll(() => accepted.length).toBeGreaterThan(500)
  await expect.poll(() => files.every(({ chunks }) => chunks.length)).toBe(true)
  await kill()
  isStopping = true
  await Promise.all([...load, ...uploads])

  const again = await start()
  expect(keyOf(again)).toEqual(relayKey)
  let reader = await Caller.connect(dial(again), relayKey)
  const found = new Set<string>()
  for (let i = 0; i < accepted.length; i += 18) {
    // One connection may ask only so much a second.
    if (i % (18 * 50) === 0) reader = await Caller.connect(dial(again), relayKey)
    const boxes = accepted.slice(i, i + 18).map(({ box }) => box.entry(relayKey))
    const answer = await reader.mail({ kind: 'Fetch', entries: gConcat(...boxes), padTo: 16_384 })
    if (answer.kind === 'Fetched') for (const envelope of answer.envelopes) found.add(hex(envelope))
  }
  expect(accepted.filter(({ envelope }) => !found.has(hex(envelope)))).toEqual([])
  expect(await reader.ask(queue.fetch(16_379, reader.nextId - 1))).toEqual(handedOut)

  for (const { box, chunks } of files) {
    reader = await Caller.connect(dial(again), relayKey)
    const kept = new Set<string>()
    for (let after: Uint8Array = new Uint8Array(18), more = true; more;) {
      const answer = await reader.mail({ kind: 'Read', placesOnly: false, after, entries: box.entry(relayKey), padTo: 60_011 })
      if (answer.kind !== 'Read') throw new Error(JSON.stringify(answer))
      for (const envelope of answer.envelopes) kept.add(hex(envelope))
      more = answer.more
      after = answer.next
    }
    expect(chunks.filter((chunk) => !kept.has(chunk))).toEqual([])
  }
})
