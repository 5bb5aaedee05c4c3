/** The file operations of the core against a relay: each was written to the same layouts, neither knows the other. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { sha256 as digest } from '../../src/core/binding.ts'
import {
  File2Hash, File2In, file2_chunk_data, file2_new, Mail2Acks, mail2_ack_request, mail2_grind_hold_bits, mail2_hold_request, randomBytes,
  resp_error, resp_is_ok, type File2Answer, type File2Out,
} from '../../src/core/index.ts'
import { encodeResponse } from '../../src/wire/index.ts'
import { Caller, keyOf } from '../caller.ts'
import { startRelay, type Relay } from '../index.ts'

const DAY = 86_400_000
const READ = 1
const LIST = 2
const FROM_START: Uint8Array = new Uint8Array(18)
/** Above it by hand: `FILE_MB=50 npx vitest run relay/files/core.test.ts` */
const SIZE = Number(process.env['FILE_MB'] ?? 2) * 2 ** 20 + 5

let data: string
let relay: Relay
let time = Date.UTC(2026, 0, 10, 12)
let relayKey: Uint8Array
let caller: Caller
beforeEach(async () => {
  data = await mkdtemp(join(tmpdir(), 'zelna-relay-core-'))
  relay = await startRelay({ data, port: false, clock: () => time })
  relayKey = keyOf(relay.line)
  caller = await Caller.connect(relay.connect(), relayKey)
  await caller.ask({ kind: 'Hello', anonymous: true })
})
afterEach(async () => {
  await relay.stop()
  await rm(data, { recursive: true })
})

const ask = async (request: Uint8Array): Promise<Uint8Array> => encodeResponse(await caller.ask(request))
async function look(file: File2In | File2Out, mode: number, after: Uint8Array): Promise<File2Answer> {
  return file.answer(0, await ask(file.request(0, relayKey, mode, after)), mode, after)
}

test('a file is laid, read back piece by piece, held longer, and erased', async () => {
  const file = randomBytes(SIZE)
  const step = file2_chunk_data()
  const out = file2_new(SIZE, digest(file))
  for (let i = 0; i < out.n(); i++) {
    expect(resp_error(await ask(out.chunk(i, file.subarray(i * step, (i + 1) * step), time)))).toBeUndefined()
  }
  const listed = await look(out, LIST, FROM_START)
  expect([listed.places().length / 18, listed.more]).toEqual([out.n(), false])

  const inn = new File2In(out.link(false))
  const got = new Uint8Array(inn.size())
  const seen = new Set<number>()
  for (let after = FROM_START, more = true; more;) {
    const answer = await look(inn, READ, after)
    for (let i = 0; i < answer.len; i++) {
      const chunk = inn.open(answer.raw(i)!)
      got.set(chunk.data(), chunk.index() * step)
      seen.add(chunk.index())
    }
    ;({ more } = answer)
    after = answer.next()
  }
  const hash = new File2Hash()
  hash.update(got)
  expect([seen.size, hash.finish()]).toEqual([inn.n(), inn.hash()])

  const until = Math.floor(time / 3_600_000) + 90 * 24
  const mark = mail2_grind_hold_bits(out.mailbox(0), until, out.holdBits(0) + listed.surge, 0, 2 ** 32)!
  expect(resp_is_ok(await ask(mail2_hold_request(mark)))).toBe(true)

  const acks = new Mail2Acks()
  acks.pushFile(inn.mailbox(0), inn.erase(0), out.bornD(0), 'me', time)
  acks.takeDue(time + DAY)
  expect(resp_is_ok(await ask(mail2_ack_request(acks.cellPayload(0)!)))).toBe(true)
  expect((await look(inn, READ, FROM_START)).served).toBe(false)
}, 600_000)

test('what is left of a file after a long pause takes dates that relays believe', async () => {
  const out = file2_new(file2_chunk_data() + 1, randomBytes(32))
  expect(resp_is_ok(await ask(out.chunk(0, randomBytes(file2_chunk_data()), time)))).toBe(true)
  time += 9 * DAY
  const rest = () => ask(out.chunk(1, randomBytes(1), time))
  expect(resp_error(await rest())).toBe('mail error 2')
  out.redate()
  expect(resp_is_ok(await rest())).toBe(true)
})
