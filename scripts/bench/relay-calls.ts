/** People who call each other, in a process of their own: fifty frames a second each way, and how long each was on its way. */
import { WebSocket } from 'ws'
import { sleep } from '../../src/base/time.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { Caller, dial, keyOf, TestCall } from '../../relay/caller.ts'

export type Order =
  /** More calls, from one relay to another or within the same. */
  | { kind: 'call'; from: string; to: string; calls: number }
  /** The same frames to a server that gives them back. */
  | { kind: 'echo'; address: string; sockets: number }
  | { kind: 'talk'; seconds: number }

const FRAME_MS = 20
const FRAME_BYTES = 200

/** Sends a frame marked with a time; what comes out at the other end is reported to `heard`. */
type Speaker = (sentAt: number) => void
const speakers: Speaker[] = []
let waits: number[] = []
let said = 0
const heard = (sentAt: number) => void waits.push(performance.now() - sentAt / 1000)

async function call(from: string, to: string): Promise<void> {
  const one = new TestCall()
  const ends = await Promise.all([from, to].map((line) => Caller.connect(dial(line), keyOf(line))))
  for (const [i, end] of ends.entries()) {
    const role = i ? 'joiner' : 'creator'
    const request = from === to ? one.attach(role) : one.bridge(role, keyOf(i ? from : to))
    for (let answer = await end.ask(request); answer.kind !== 'Ok'; answer = await end.ask(request)) {
      await sleep(100)
    }
    end.onPush = (push) => { if (push.kind === 'ConduitPush') heard(push.sequence) }
    const frame = randomBytes(FRAME_BYTES)
    speakers.push((sequence) => end.send(end.nextId++, { kind: 'CallFrame', sequence, frame }))
  }
}

async function echo(address: string): Promise<void> {
  const socket = new WebSocket(address, { perMessageDeflate: false })
  await new Promise((resolve) => socket.once('open', resolve))
  socket.on('message', (message: Buffer) => heard(message.readDoubleLE()))
  speakers.push((sentAt) => {
    const frame = Buffer.alloc(FRAME_BYTES + 56)
    frame.writeDoubleLE(sentAt)
    socket.send(frame)
  })
}

async function talk(seconds: number): Promise<number[]> {
  waits = []
  said = 0
  const timers: NodeJS.Timeout[] = []
  for (const speak of speakers) {
    // Nobody waits for the others' turn.
    setTimeout(() => timers.push(setInterval(() => {
      said++
      speak(Math.round(performance.now() * 1000))
    }, FRAME_MS)), Math.random() * FRAME_MS)
  }
  await sleep(seconds * 1000)
  for (const timer of timers) clearInterval(timer)
  await sleep(300)
  // What never came was late, too.
  return [...waits, ...Array<number>(Math.max(0, said - waits.length)).fill(Infinity)]
}

await coreInit()
process.on('message', async (order: Order) => {
  if (order.kind === 'talk') return process.send!((await talk(order.seconds)).map((wait) => Math.min(wait, 1e6)))
  if (order.kind === 'echo') for (let i = 0; i < order.sockets; i++) await echo(order.address)
  else for (let i = 0; i < order.calls; i++) await call(order.from, order.to)
  process.send!('ready')
})
process.send!('ready')
