/*
 * Tries a stored proof on the form check and on the real checking thread, and holds the circuit's
 * key to its known digest. `coreInit` has to run first, since the form check hashes with the
 * core's SHA-256.
 */
import { readFileSync } from 'node:fs'
import { createHash } from 'node:crypto'
import { beforeAll, describe, expect, test } from 'vitest'
import { coreInit } from '../../../src/core/index.ts'
import { checker } from './checker.ts'
import { PAYMENT_KEY } from './key.ts'
import { isWellFormed } from './proofs.ts'

const fixture = JSON.parse(readFileSync(new URL('proof.fixture.json', import.meta.url), 'utf8')) as { proof: string; input: string[] }
const proof = Uint8Array.from(Buffer.from(fixture.proof, 'base64'))
const input = fixture.input.map(BigInt)

beforeAll(() => coreInit())

test("the circuit's key is the one that the chain's rules name", () => {
  // The digest stands for the whole key: a single changed character fails here.
  expect(createHash('sha256').update(PAYMENT_KEY).digest('hex')).toBe('a516dc7bc9226758418db6defbc78036186d0c78696bbddc3938311e0f332de6')
})

describe('a proof of a payment', () => {
  test('has one way to be written', () => {
    const bent = (at: number) => proof.map((byte, i) => (i === at ? byte ^ 1 : byte))
    expect(isWellFormed(proof)).toBe(true)
    // The first two fail by their length alone. The bent ones keep it, so the numbers or the
    // frame's digest must give them away.
    expect([new Uint8Array([...proof, 0]), proof.subarray(1), bent(76), bent(0)].map(isWellFormed)).toEqual([false, false, false, false])
  })

  test('holds for its own numbers and for no others', async () => {
    // Only the last of the seven numbers is raised by one.
    const others = input.map((number, i) => (i === 6 ? number + 1n : number))
    // The true proof comes once more at the end: a refusal must not spoil the checks that follow.
    expect([await checker.check(proof, input), await checker.check(proof, others), await checker.check(proof, input)]).toEqual([true, false, true])
  })
})
