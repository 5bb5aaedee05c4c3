/*
 * Runs the signers, the safety number and the inclusion check through cases that must hold and
 * cases that must fail. Signatures from all three signers go through the one shared verifier. The
 * transparency proofs are built here by recursion over the leaves, so the loop in
 * `kt_verify_inclusion` is held against a second way of deriving the same tree.
 */
import { beforeAll, expect, test } from 'vitest'
import { enc } from '../base/bytes.ts'
import { account_new, account_sign } from './accounts.ts'
import { sha256 } from './binding.ts'
import { LABELS } from './labels.ts'
import {
  group_sign, group_verify, intro_sign, kt_leaf_hash, kt_verify_inclusion, safety_number, zcc_sign,
} from './signatures.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

// The foreign texts carry another version or domain, stop short of the signer's own, or are empty.
// A byte beyond the end reads as undefined and equals no byte of the domain, so a mere beginning
// of it is refused too.
test.each([
  ['group_sign', group_sign, 'ZELNA/grp/1/leave…', ['ZCCT/v1 payload', 'ZELNA/grp/2/leave', 'ZELNA/grp', '']],
  ['zcc_sign', zcc_sign, 'ZCCT/v1 payload', ['ZELNA/grp/1', 'ZCCT/v2 payload']],
  ['intro_sign', intro_sign, 'zelna/intro/v1/req…', ['ZELNA/grp/1', 'zelna/intro/v1/res']],
])('%s signs statements of its own domain and nothing else', (_name, sign, own, foreign) => {
  const account = account_new()
  const key = account_sign(account)
  const signature = sign(account, enc(own))
  expect(group_verify(key, enc(own), signature)).toBe(true)
  expect(group_verify(key, enc(own + ' '), signature)).toBe(false)
  expect(group_verify(account_sign(account_new()), enc(own), signature)).toBe(false)
  // A key or signature that is one byte short must give false, not an exception.
  expect(group_verify(key.subarray(1), enc(own), signature)).toBe(false)
  expect(group_verify(key, enc(own), signature.subarray(1))).toBe(false)
  for (const text of foreign) expect(() => sign(account, enc(text)), text).toThrow()
})

test('the safety number is one for both sides and another for every other pair', () => {
  const [a, b, c] = [account_new(), account_new(), account_new()]
  const number = safety_number(a, account_sign(b))
  expect(number).toMatch(/^(\d{5} ){11}\d{5}$/)
  expect(safety_number(b, account_sign(a))).toBe(number)
  expect(safety_number(a, account_sign(c))).not.toBe(number)
  expect(() => safety_number(a, new Uint8Array(31))).toThrow()
})

test('an inclusion proof ties a leaf to its place in trees of every shape', () => {
  const key = new Uint8Array(32).fill(5)
  const node = (left: Uint8Array, right: Uint8Array) => sha256(LABELS.transparencyNode, left, right)
  for (let size = 1; size <= 9; size++) {
    const leaves = Array.from({ length: size }, (_, i) => kt_leaf_hash(BigInt(i), key, 1n))
    // As the standard defines them: split at the largest power of two below the number of leaves.
    const split = (count: number) => 2 ** Math.ceil(Math.log2(count) - 1)
    // Five leaves split at 4, since log2(5) - 1 is about 1.32 and rounds up to 2. Four leaves
    // split at 2, so neither half is ever empty.
    const root = (part: Uint8Array[]): Uint8Array =>
      part.length === 1 ? part[0]! : node(root(part.slice(0, split(part.length))), root(part.slice(split(part.length))))
    // The deepest neighbour comes first, which is the order the verifier consumes them in. Leaf 4
    // of 5 has a single neighbour, the root of leaves 0 to 3.
    const path = (index: number, part: Uint8Array[]): Uint8Array[] => {
      if (part.length === 1) return []
      const at = split(part.length)
      return index < at
        ? [...path(index, part.slice(0, at)), root(part.slice(at))]
        : [...path(index - at, part.slice(at)), root(part.slice(0, at))]
    }
    for (let i = 0; i < size; i++) {
      const proof = new Uint8Array(path(i, leaves).flatMap((hash) => [...hash]))
      expect(kt_verify_inclusion(BigInt(i), key, 1n, i, size, proof, root(leaves)), `leaf ${i} of ${size}`).toBe(true)
      expect(kt_verify_inclusion(BigInt(i), key, 2n, i, size, proof, root(leaves))).toBe(false)
      // For the last leaf the wrong index equals the size, which the verifier refuses before it
      // walks the proof.
      expect(kt_verify_inclusion(BigInt(i), key, 1n, (i + 1) % (size + 1), size, proof, root(leaves))).toBe(false)
    }
  }
})
