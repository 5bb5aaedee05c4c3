import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hex } from '../src/base/bytes.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import type { RequestOf } from '../src/wire/index.ts'
import { TestQueue } from './caller.ts'
import type { Client } from './client.ts'
import { limitsFrom } from './config.ts'
import { Queues } from './queues.ts'
import type { Setting } from './setting.ts'
import { recordKey, Store } from './store.ts'

test('a relay that begins to follow one box is told of that box, and not of every queue that was ever deleted', async () => {
  await coreInit()
  const folder = await mkdtemp(join(tmpdir(), 'zelna-queues-'))
  const mail = await Store.open(folder)
  try {
    const relayKey = randomBytes(32)
    const links = { outboxes: { mail: { lines: () => [] } } }
    const queues = await Queues.open({ mail, links, relayKey, seed: 1, limits: limitsFrom({}), clock: Date.now, chance: Math.random } as unknown as Setting)
    const deleted = Array.from({ length: 3 }, () => new TestQueue(relayKey))
    for (const queue of deleted) await queues.handlers.DeleteQueue.answer(queue.delete() as RequestOf<'DeleteQueue'>, {} as Client, 1)
    const told = async (box?: Uint8Array) => {
      const boxes: string[] = []
      for await (const one of queues.goods.deletion.held(box)) boxes.push(hex(one.box))
      return boxes
    }
    expect(await told(deleted[1]!.id)).toEqual([hex(deleted[1]!.id)])
    expect(await told(randomBytes(16))).toEqual([])
    expect(await told()).toHaveLength(3)
  } finally {
    await mail.close()
    await rm(folder, { recursive: true })
  }
})

test('queues that were deleted before relays were linked stop no start, and stay deleted', async () => {
  await coreInit()
  const folder = await mkdtemp(join(tmpdir(), 'zelna-queues-'))
  const mail = await Store.open(folder)
  try {
    const relayKey = randomBytes(32)
    const queue = new TestQueue(relayKey)
    await mail.commit([{ key: recordKey('d', queue.id), value: new Uint8Array(0) }])
    const queues = await Queues.open({ mail, relayKey, seed: 1, limits: limitsFrom({}), clock: Date.now, chance: Math.random } as unknown as Setting)
    await queues.expire()
    const answer = await queues.handlers.RegisterQueue.answer(queue.register() as RequestOf<'RegisterQueue'>, {} as Client, 1)
    expect(answer).toEqual({ kind: 'Error', text: 'this queue was deleted' })
  } finally {
    await mail.close()
    await rm(folder, { recursive: true })
  }
})
