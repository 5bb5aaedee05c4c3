/*
 * Derives a conduit from the hashes of two sample tokens and checks which role each token earns.
 */
import { expect, test } from 'vitest'
import { conduitId, conduitRole, conduitToken } from './calls.ts'
import { fill, hash } from './samples.fixture.ts'

test('each of two tokens opens its own side of a conduit, and no other token any', () => {
  const [creator, joiner, stranger] = [fill(16, 1), fill(16, 2), fill(16, 3)]
  const hashes = [conduitToken(creator, hash), conduitToken(joiner, hash)] as const
  const conduit = conduitId(...hashes, hash)
  expect(conduit.length).toBe(16)
  expect(conduitRole({ conduit, token: creator, otherTokenHash: hashes[1] }, hash)).toBe('creator')
  expect(conduitRole({ conduit, token: joiner, otherTokenHash: hashes[0] }, hash)).toBe('joiner')
  expect(conduitRole({ conduit, token: stranger, otherTokenHash: hashes[0] }, hash)).toBeUndefined()
  // The creator's own token fails when it names its own hash as the other side: the id was made
  // from two different hashes, and this one twice gives another id.
  expect(conduitRole({ conduit, token: creator, otherTokenHash: hashes[0] }, hash)).toBeUndefined()
})
