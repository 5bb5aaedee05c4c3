import { expect, test } from 'vitest'
import { hex } from '../src/base/bytes.ts'
import { sleep } from '../src/base/time.ts'
import { randomBytes } from '../src/core/index.ts'
import { signedPart } from '../src/wire/index.ts'
import { openNotifier } from '../test/notifier.ts'
import { Caller, keyOf, TestQueue } from './caller.ts'
import { startRelay } from './index.ts'

test('a first text rings for whoever asked for it, by his tag alone and once a minute', async () => {
  const notifier = await openNotifier()
  let time = Date.now()
  const relay = await startRelay({ port: false, wake: notifier.wake, clock: () => time })
  const caller = await Caller.connect(relay.connect(), keyOf(relay.line))
  const [queue, silent] = [new TestQueue(keyOf(relay.line)), new TestQueue(keyOf(relay.line))]
  const tag = randomBytes(16)
  for (const one of [queue, silent]) await caller.ask(one.register())
  const wake = { kind: 'RegisterWake', id: queue.id, key: queue.key, tag } as const
  await caller.ask({ ...wake, signature: queue.sign(signedPart(wake, keyOf(relay.line))) })
  await fetch(`${notifier.url}/sub`, { method: 'POST', body: JSON.stringify({ wake_tag: hex(tag), endpoint: 'push' }) })

  const rings = async (count: number) => {
    while (notifier.rung.length < count) await sleep(5)
    expect(notifier.rung).toEqual(Array(count).fill('push'))
  }
  for (const one of [silent, queue, queue]) await caller.ask(one.deposit(randomBytes(100)))
  await rings(1)
  time += 61_000
  await caller.ask(queue.deposit(randomBytes(100)))
  await rings(2)
  await relay.stop()
  notifier.end()
})
