import { afterEach, beforeEach, expect, test } from 'vitest'
import { randomBytes } from '../src/core/index.ts'
import { dayOf, watchStatement, type Request, type Response } from '../src/wire/index.ts'
import { Caller, keyOf, TestMailbox, TestQueue, type Signer } from './caller.ts'
import { startRelay, type Relay } from './index.ts'

let relay: Relay
beforeEach(async () => { relay = await startRelay({ port: false }) })
afterEach(() => relay.stop())

const call = async () => {
  const caller = await Caller.connect(relay.connect(), keyOf(relay.line))
  await caller.ask({ kind: 'Hello', anonymous: true })
  return caller
}
const watching = (boxes: readonly Signer[], relayKey = keyOf(relay.line)): Request => ({
  kind: 'Watch', entries: boxes.map((box) => {
    const queue = box instanceof TestQueue
    return { queue, key: box.key, signature: box.sign(watchStatement(queue, box.key, relayKey)) }
  }),
})

test('a phone hears at once what comes into its boxes, how it ends, and nothing of other boxes', async () => {
  const [phone, writer] = [await call(), await call()]
  const pushes: Response[] = []
  phone.onPush = (push) => pushes.push(push)
  const [mailbox, foreign, queue] = [new TestMailbox(), new TestMailbox(), new TestQueue(keyOf(relay.line))]
  const decoys = Array.from({ length: 638 }, () => new TestMailbox())
  await writer.ask(queue.register())
  const lay = (box: TestMailbox, text: Uint8Array) => writer.mail({ kind: 'Deposit', envelope: box.envelope(dayOf(Date.now()), text) })

  expect(await phone.ask(watching([mailbox, ...decoys, queue]))).toEqual({ kind: 'Ok' })
  const [text, first] = [randomBytes(300), randomBytes(300)]
  await lay(foreign, randomBytes(300))
  await lay(mailbox, text)
  await writer.ask(queue.deposit(first))
  await phone.ask({ kind: 'Hello', anonymous: true })
  expect(pushes).toEqual([
    { kind: 'WatchHit', index: 0, tail: text.slice(-16) }, { kind: 'WatchHit', index: 639, tail: first.slice(-16) },
  ])

  // A new list takes the place of the old one.
  await phone.ask(watching([foreign]))
  await lay(mailbox, randomBytes(300))
  expect(pushes.length).toBe(2)
  await lay(foreign, text)
  await phone.ask({ kind: 'Hello', anonymous: true })
  expect(pushes.slice(2)).toEqual([{ kind: 'WatchHit', index: 0, tail: text.slice(-16) }])
})

test('nobody listens to boxes that are not his', async () => {
  const phone = await call()
  expect(await phone.ask(watching([new TestMailbox()], randomBytes(32)))).toMatchObject({ kind: 'Error' })
})
