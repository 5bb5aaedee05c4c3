import { beforeAll, expect, test, vi } from 'vitest'
import { hmacSha256, randomBytes } from './binding.ts'
import { acquainted, NOTHING } from './people.fixture.ts'
import { session_decrypt, session_encrypt } from './sessions.ts'
import { coreInit } from './start.ts'

vi.mock('./binding.ts', async (original) => {
  const binding = await original<typeof import('./binding.ts')>()
  return { ...binding, hmacSha256: vi.fn(binding.hmacSha256) }
})
beforeAll(() => coreInit())

test('a frame that anybody may have made costs one derivation a step to refuse, and no frame can ask for more steps', () => {
  const [a, b] = acquainted()
  const answer = session_encrypt(b.session, NOTHING)
  const { data: frame } = session_encrypt(session_decrypt(a.session, answer.data).session, NOTHING)
  // A new ratchet key, a long chain before it, and as far ahead as is allowed.
  const claims = (number: number) => {
    const forged = frame.slice()
    forged.set(randomBytes(32))
    new DataView(forged.buffer).setUint32(32, 0xffffffff)
    new DataView(forged.buffer).setUint32(36, number)
    return forged
  }
  const refusing = (forged: Uint8Array) => {
    vi.mocked(hmacSha256).mockClear()
    expect(() => session_decrypt(answer.session, forged)).toThrow()
    return vi.mocked(hmacSha256).mock.calls.length
  }
  expect(refusing(claims(4200))).toBe(4201)
  expect(refusing(claims(4201))).toBe(0)
})
