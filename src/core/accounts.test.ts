import { beforeAll, expect, test } from 'vitest'
import { Account, account_new, account_pq_gen, account_pq_pub, account_sign, my_mailbox } from './accounts.ts'
import { ed25519Public, kemPublic, randomBytes, x25519Public } from './binding.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

test('a new account is whole, and nobody else', () => {
  const blob = account_new()
  const account = new Account(blob)
  expect(ed25519Public(account.identitySeed)).toEqual(account_sign(blob))
  expect(x25519Public(account.agreementSecret)).toEqual(account.agreement)
  expect(x25519Public(account.current.secret)).toEqual(account.current.publicKey)
  expect(kemPublic(account.current.pqSeed)).toEqual(account_pq_pub(blob))
  expect(account_pq_gen(blob)).toBe(1)
  expect(Math.abs(account.rotatedAt - Date.now())).toBeLessThan(60_000)
  for (const key of account.oneTimeKeys()) expect(x25519Public(key.secret)).toEqual(key.publicKey)

  const other = account_new()
  expect(account_sign(other)).not.toEqual(account_sign(blob))
  expect(my_mailbox(other)).not.toEqual(my_mailbox(blob))
})

test('what is no whole account is refused', () => {
  const blob = account_new()
  for (let at = 0; at < blob.length; at += 101) {
    const damaged = blob.slice()
    damaged[at]! ^= 1
    expect(() => account_sign(damaged), `byte ${at}`).toThrow('not a readable account')
  }
  for (const bytes of [blob.subarray(1), blob.subarray(0, -1), new Uint8Array(0), randomBytes(2000)]) {
    expect(() => account_sign(bytes)).toThrow('not a readable account')
  }
})
