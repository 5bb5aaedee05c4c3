import { readFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hex } from '../../src/base/bytes.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { entryId, NO_HOLD, ownerKey, ownerSeed, search, signEntry, stampKey, TRIAL_WORK, writeBody } from '../../src/registry/index.ts'
import { proofHash } from '../../src/registry/money/index.ts'
import { CLAIM_REFUSAL, CODE, ENTRY, readEntry, writeEntry } from '../../src/wire/names/index.ts'
import { Chain, randomNote, START } from './chain.fixture.ts'
import { Entries } from './entries.ts'
import { Intake, type IntakeHouse } from './intake.ts'
import { checker } from './money/checker.ts'

let folder: string
let chain: Chain
let entries: Entries
beforeEach(async () => {
  await coreInit()
  folder = await mkdtemp(join(tmpdir(), 'zelna-entries-'))
  chain = await new Chain(folder).open()
  await chain.add(START + 30)
  entries = new Entries(chain.state)
})
afterEach(async () => {
  vi.restoreAllMocks()
  await chain.close()
  await rm(folder, { recursive: true })
})

test('the work for a claim counts for its owner alone', () => {
  const { frame } = chain.claim('@annabel')
  const { body } = readEntry(frame)
  const copy = signEntry(chain.state.chain, ENTRY.claim, body, ownerKey(ownerSeed(randomBytes(32), 0, 0)))
  expect([frame, copy].map((one) => entries.fault(one, START + 35))).toEqual([undefined, CLAIM_REFUSAL.MinWork])
})

test('one stamp brings one entry to a relay, in however many ways its owner signs it', async () => {
  const house = { state: { isOfUse: () => true }, entries: { faultAtDoor: async () => undefined }, store: { commit: async () => {} }, now: () => START, chance: () => 0 }
  const intake = new Intake(house as unknown as IntakeHouse)
  const signed = (way: number, height: number) => writeEntry({
    type: ENTRY.alive, auth: new Uint8Array(128).fill(way),
    body: writeBody(ENTRY.alive, { mapKey: new Uint8Array(32), serial: 1, block: new Uint8Array(32), signer: 0, stamp: { height, number: 0 } }),
  })
  const answers = [signed(1, 1), signed(1, 1), signed(2, 1), signed(2, 2)].map((frame) => [frame, intake.submit(frame, NO_HOLD)] as const)
  const taken = await Promise.all(answers.map(async ([frame, answer]) => hex(await answer) === hex(entryId(frame))))
  expect(taken).toEqual([true, true, false, true])
})

/** With a proof that is written well, and speaks of another payment. */
function badPayment(): Uint8Array {
  const { proof: text } = JSON.parse(readFileSync(new URL('money/proof.fixture.json', import.meta.url), 'utf8')) as { proof: string }
  const proof = Uint8Array.from(Buffer.from(text, 'base64'))
  const { block: { height }, id: block } = chain.state.head
  const payment = {
    height, nullifier1: randomNote(), nullifier2: randomNote(), commitment1: randomNote(), commitment2: randomNote(), out: 10_000,
    note1: randomBytes(122), note2: randomBytes(122), proofHash: proofHash(proof),
  }
  const key = stampKey(ENTRY.payment, writeBody(ENTRY.payment, { ...payment, stamp: { height: 0, number: 0 } }))
  const { found } = search({ key, height, block, work: TRIAL_WORK[1] }, 0, 1e6)
  return writeEntry({ type: ENTRY.payment, body: writeBody(ENTRY.payment, { ...payment, stamp: found! }), auth: proof })
}

test('a client that hands in bad proofs without end leaves time for those of others', async () => {
  const check = vi.spyOn(checker, 'check').mockResolvedValue(false)
  const bad = badPayment()
  expect([await entries.faultAtDoor(bad, START + 35), await entries.faultAtDoor(bad, START + 36)]).toEqual([CODE.bad, CODE.bad])
  expect(check).toHaveBeenCalledTimes(1)

  const answers: ((holds: boolean) => void)[] = []
  check.mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
  const waiting = Array.from({ length: 8 }, () => entries.faultAtDoor(badPayment(), START + 35))
  expect(await entries.faultAtDoor(badPayment(), START + 35)).toBe(CODE.busy)
  for (const answer of answers) answer(true)
  expect(await Promise.all(waiting)).toEqual(Array(8).fill(undefined))
})
