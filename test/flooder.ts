/**
 * Whoever knows an address and wants nobody else to reach its owner: eight connections that lay letters into the queue without
 * end, each with the work that its relay asks for. A process of its own, started with the lines of the relays, the queue and
 * its write token.
 */
import { gConcat, unhex } from '../src/base/bytes.ts'
import { grind } from '../src/core/binding.ts'
import { coreInit, randomBytes, sha256 } from '../src/core/index.ts'
import { queueWork, workAsked } from '../src/wire/index.ts'
import { Caller, dial, keyOf } from '../relay/caller.ts'

const CONNECTIONS = 8
const LEAST_BITS = 14
const SIZES = [400, 3000, 55_000]

const [queue, token, ...lines] = process.argv.slice(2)
const laid = { letters: 0, refused: 0, price: 0 }

async function flood(line: string, size: number): Promise<void> {
  const caller = await Caller.connect(dial(line), keyOf(line))
  await caller.ask({ kind: 'Hello', anonymous: true })
  for (let bits = LEAST_BITS; ;) {
    const envelope = gConcat(unhex(queue!), randomBytes(size))
    const work = grind(queueWork(envelope, sha256), bits, 0, 2 ** 26)
    const answer = await caller.ask({ kind: 'DepositQueue', token: unhex(token!), work, envelope })
    if (answer.kind === 'Ok') laid.letters++
    else laid.refused++
    const asked = answer.kind === 'Error' ? workAsked(answer.text) : undefined
    // What fell may be cheaper now.
    bits = asked ?? (Math.random() < 0.02 ? LEAST_BITS : bits)
    laid.price = Math.max(laid.price, bits)
    await new Promise(setImmediate)
  }
}

await coreInit()
process.on('message', () => process.send!(laid))
for (let at = 0; at < CONNECTIONS; at++) void flood(lines[at % lines.length]!, SIZES[at % SIZES.length]!)
