import { mkdtemp, open, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { gConcat } from '../../src/base/bytes.ts'
import { grind, randomBytes, sha256 } from '../../src/core/binding.ts'
import { envelopeId, holdWork, MAX_FILE_ENVELOPE, placeOf, readDigest, type MailAnswer, type RequestOf } from '../../src/wire/index.ts'
import { Caller, keyOf, TestFileBox, TestMailbox } from '../caller.ts'
import { startRelay, type Relay, type RelayOptions } from '../index.ts'

const DAY = 86_400_000
const START = Date.UTC(2026, 0, 10, 12)
const TODAY = START / DAY - 0.5
const FROM_START: Uint8Array = new Uint8Array(18)
const CLASS = 60_011

let data: string
let relay: Relay
let time: number
let relayKey: Uint8Array
let caller: Caller
const start = async (options: RelayOptions = {}) => {
  relay = await startRelay({ data, port: false, clock: () => time, ...options })
  relayKey = keyOf(relay.line)
  caller = await Caller.connect(relay.connect(), relayKey)
  await caller.ask({ kind: 'Hello', anonymous: true })
}
const restart = async (options?: RelayOptions) => {
  await relay.stop()
  await start(options)
}

beforeEach(async () => {
  time = START
  data = await mkdtemp(join(tmpdir(), 'zelna-relay-files-'))
  await start()
})
afterEach(async () => {
  await relay.stop()
  await rm(data, { recursive: true })
})

const OK = { kind: 'Ok' }
const refused = (code: number) => ({ kind: 'Refused', code })
/** A chunk that fills its envelope. */
const FULL = MAX_FILE_ENVELOPE - 147
const lay = (envelope: Uint8Array) => caller.mail({ kind: 'Deposit', envelope })
const place = (day: number, envelope: Uint8Array) => placeOf(day, envelopeId(envelope, sha256))

/** As clients ask: the mailbox among decoys. */
function request(box: TestFileBox, { after = FROM_START, placesOnly = false } = {}): Extract<RequestOf<'Mail'>['mail'], { kind: 'Read' }> {
  const entries = Array.from({ length: 17 }, (_, i) => (i === 11 ? box : new TestFileBox()).entry(relayKey))
  return { kind: 'Read', placesOnly, after, entries: gConcat(...entries), padTo: CLASS }
}
async function read(box: TestFileBox, how: Parameters<typeof request>[1] = {}): Promise<Extract<MailAnswer, { kind: 'Read' }>> {
  const asked = request(box, how)
  const answer = await caller.mail(asked)
  if (answer.kind !== 'Read') throw new Error(JSON.stringify(answer))
  expect(answer.asked).toEqual(readDigest(asked, sha256))
  expect(caller.lastFrame).toBe(60_016)
  return { ...answer, envelopes: answer.envelopes.map((one) => one.slice()) }
}

/** Lays chunks of these sizes, and gives them in the order of their places. */
async function laid(box: TestFileBox, sizes: readonly number[], day = TODAY): Promise<{ envelope: Uint8Array; at: Uint8Array }[]> {
  const chunks = sizes.map((size) => box.envelope(day, randomBytes(size)))
  for (const answer of await Promise.all(chunks.map(lay))) expect(answer).toEqual(OK)
  return chunks.map((envelope) => ({ envelope, at: place(day, envelope) })).sort((a, b) => Buffer.compare(a.at, b.at))
}

test('a file is read by place, as often as one likes, also after a restart, and is gone everywhere once it was erased', async () => {
  const box = new TestFileBox()
  const older = await laid(box, [FULL], TODAY - 2)
  const chunks = [...older, ...(await laid(box, [FULL, FULL, 700, 20_000]))]
  expect(await lay(chunks[0]!.envelope)).toEqual(OK)
  await restart()

  for (let time = 0; time < 2; time++) {
    const got: Uint8Array[] = []
    for (let after = FROM_START, more = true; more;) {
      const answer = await read(box, { after })
      got.push(...answer.envelopes)
      more = answer.more
      after = answer.next.slice()
    }
    expect(got).toEqual(chunks.map(({ envelope }) => envelope))
  }
  const list = await read(box, { placesOnly: true })
  expect(list).toMatchObject({ places: chunks.map(({ at }) => at), envelopes: [], more: false, next: chunks.at(-1)!.at })
  expect((await read(box, { after: chunks[3]!.at, placesOnly: true })).places).toEqual([chunks[4]!.at])
  expect(await read(box, { after: chunks[4]!.at })).toMatchObject({ places: [], envelopes: [], more: false })

  expect(await caller.mail(box.erase(TODAY))).toEqual(OK)
  expect((await read(box)).envelopes).toEqual([])
  expect(await readdir(join(data, 'files'))).toEqual([])
  // A copy that was never here, from a relay that has not heard of it yet.
  await restart()
  expect(await lay(box.envelope(TODAY, randomBytes(500)))).toEqual(OK)
  expect((await read(box)).envelopes).toEqual([])
})

test('only its sender lays into the mailbox of a file, and only who knows the file reads it', async () => {
  const box = new TestFileBox()
  const [chunk] = await laid(box, [500])
  // A reader, at a relay that has nothing of the file or much: he knows the readers' key and the mailbox.
  const thief = Object.assign(new TestFileBox(), { id: box.id })
  expect(await lay(thief.envelope(TODAY, randomBytes(500)))).toEqual(refused(3))
  expect(await lay(chunk!.envelope.map((byte, i) => (i === 300 ? byte ^ 1 : byte)))).toEqual(refused(3))
  expect(await lay(box.envelope(TODAY, randomBytes(FULL + 1)))).toEqual(refused(1))
  expect((await read(thief)).envelopes).toEqual([])
  // A poll of texts passes by the shares of reads by place, so it finds nothing here.
  expect(await caller.mail({ kind: 'Fetch', entries: box.entry(relayKey), padTo: 16_384 })).toMatchObject({ envelopes: [], left: false })
  expect((await read(box)).envelopes).toEqual([chunk!.envelope])
})

test('a chunk that found room for its beginning alone is refused', async () => {
  const file = await open(join(data, 'probe'), 'w')
  const write = vi.spyOn(Object.getPrototypeOf(file) as typeof file, 'write').mockResolvedValueOnce({ bytesWritten: 10, buffer: new Uint8Array(0) } as never)
  const box = new TestFileBox()
  expect(await lay(box.envelope(TODAY, randomBytes(500)))).toEqual(refused(7))
  write.mockRestore()
  await file.close()
  expect((await read(box)).envelopes).toEqual([])
})

test('files fill their part of the disk and leave the rest to texts', async () => {
  await restart({ limits: { storedFileBytes: 150_000 } })
  const box = new TestFileBox()
  await laid(box, [FULL, FULL])
  expect(await lay(box.envelope(TODAY, randomBytes(FULL)))).toEqual(refused(6))
  expect(await lay(new TestMailbox().envelope(TODAY, randomBytes(50_000)))).toEqual(OK)
})

test('a day has a share of reads, which ends at midnight, UTC; a relay short of checks says that it is busy', async () => {
  await restart({ limits: { allReadBytesPerDay: 130_000, signatureChecksPerSecond: 3 } })
  const [box, other] = [new TestFileBox(), new TestFileBox()]
  await laid(box, [500])
  await laid(other, [500])
  expect((await read(box)).envelopes).toHaveLength(1)
  expect(await caller.mail(request(other))).toEqual(refused(7))
  expect(await caller.mail(request(box))).toEqual(refused(5))
  time = Date.UTC(2026, 0, 10, 23, 59, 59)
  expect(await caller.mail(request(box))).toEqual(refused(5))
  time += 1000
  expect((await read(box)).envelopes).toHaveLength(1)
})

test('a mailbox is kept for as long as a mark with enough work asks, also a restart later, and no longer than envelopes live', async () => {
  const [held, plain] = [new TestFileBox(), new TestFileBox()]
  await laid(held, [500])
  await laid(plain, [500])
  const untilHour = (TODAY + 60) * 24
  const mark = (bits: number, hour = untilHour) => {
    const work = grind(holdWork({ mailbox: held.id, untilHour: hour }), bits, 0, 2 ** 24)
    return caller.mail({ kind: 'Hold', mark: { version: 1, mailbox: held.id, untilHour: hour, work } })
  }
  expect(await mark(4)).toEqual(refused(4))
  expect(await mark(20)).toEqual(OK)
  await restart()
  const late = await laid(held, [600])
  time += 59 * DAY
  await relay.upkeep()
  expect((await read(plain)).envelopes).toEqual([])
  expect((await read(held)).envelopes).toHaveLength(2)
  expect(await readdir(join(data, 'files'))).toHaveLength(1)
  expect(late).toHaveLength(1)
  time += DAY
  await relay.upkeep()
  expect((await read(held)).envelopes).toEqual([])
  expect(await readdir(join(data, 'files'))).toEqual([])
})

test('marks cost more while they fill their room', async () => {
  await restart({ limits: { holdMarks: 4 } })
  const surges: number[] = []
  for (let i = 0; i < 3; i++) {
    const box = new TestFileBox()
    const { surge } = await read(box)
    surges.push(surge)
    const untilHour = (TODAY + 60) * 24
    const work = grind(holdWork({ mailbox: box.id, untilHour }), 20 + surge, 0, 2 ** 28)
    expect(await caller.mail({ kind: 'Hold', mark: { version: 1, mailbox: box.id, untilHour, work } })).toEqual(OK)
  }
  expect(surges).toEqual([0, 1, 2])
})
