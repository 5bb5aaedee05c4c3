/** Whether a proof of a payment is written in its one way. Nothing else may reach the library: it breaks at what is damaged. */
import { sha256 } from '../../../src/core/index.ts'
import { hex } from '../../../src/base/bytes.ts'
import { ORDER } from '../../../src/registry/money/index.ts'
import { PROOF_SIZE } from '../../../src/wire/names/index.ts'

/** Of the field that points have their coordinates in. */
const POINTS_ORDER = 0x40000000000000000000000000000000224698fc0994a8dd8c46eb2100000001n
/** Digest of a proof whose numbers and points are blanked out. */
const FRAME = '98512ecf0172dd98dae08252a402049ed6793c664508bed9c842609757e22fac'
/** Before each byte string. Numbers have 32 bytes, points one more, which gives the sign. */
const STRING = 0xc4

export function isWellFormed(proof: Uint8Array): boolean {
  if (proof.length !== PROOF_SIZE) return false
  const frame = proof.slice()
  for (let at = 0; at < PROOF_SIZE; at++) {
    if (proof[at] !== STRING) continue
    const length = proof[at + 1]!
    const start = at + 2
    if ((length !== 32 && length !== 33) || start + length > PROOF_SIZE) return false
    const number = little(proof.subarray(start, start + 32))
    if (length === 32 ? number >= ORDER : !isPoint(number, proof[start + 32]!)) return false
    frame.fill(0, start, start + length)
    at = start + length - 1
  }
  return hex(sha256(frame)) === FRAME
}

const little = (bytes: Uint8Array): bigint => BigInt(`0x${hex(bytes.slice().reverse())}`)

/** Six bits of the sign's byte mean nothing to the library: with them one payment could be written in many ways. */
const isPoint = (x: bigint, sign: number): boolean =>
  x < POINTS_ORDER && (sign & 0x7f) === 0 && isSquare((x * x * x + 5n) % POINTS_ORDER, POINTS_ORDER)

/** By the Jacobi symbol. */
function isSquare(a: bigint, n: bigint): boolean {
  let sign = 1
  for (; a; a %= n) {
    for (; !(a & 1n); a >>= 1n) if ((n & 7n) === 3n || (n & 7n) === 5n) sign = -sign
    ;[a, n] = [n, a]
    if ((a & 3n) === 3n && (n & 3n) === 3n) sign = -sign
  }
  return sign === 1
}
