import { beforeAll, beforeEach, expect, it } from 'vitest'
import { gConcat } from '../base/bytes.ts'
import { now } from '../base/time.ts'
import { coreInit, zcc_sign } from '../core/index.ts'
import { zcc1Canonical, type ContactPayload } from '../optical/disc/payload.ts'
import { Encoder } from '../optical/fountain/encoder.ts'
import { sha256First8 } from '../optical/index.ts'
import { freshClient, friend, type Friend } from './people.fixture.ts'
import { finishFountainContact } from './signed-code.ts'

let anna: Friend
beforeAll(() => coreInit())
beforeEach(() => {
  freshClient()
  anna = friend()
})

/** The only frame of a code that holds this much. */
async function frameOf(says: Partial<ContactPayload>, signer = anna): Promise<Uint8Array> {
  const canonical = zcc1Canonical({ contact: anna.card(), relays: [], ...says })
  const payload = gConcat(Uint8Array.of(0x43), canonical, zcc_sign(signer.account, canonical))
  return new Encoder(payload, await sha256First8(payload)).frame(0)
}

const KEY = 'ab'.repeat(32)
const good = { url: 'wss://r1.example.org', key: KEY }

it.each([
  ['is offered as it will be added', 'wss://R1.example.org:443/', [good]],
  ['that hides another one is not offered', `wss://evil.example.org?key=${KEY},wss://r1.example.org`, []],
  ['that hides another one behind a line is not offered', `wss://evil.example.org?key=${KEY}\nwss://r1.example.org`, []],
  ['that brings a key of its own is not offered', `wss://r1.example.org?key=${'cd'.repeat(32)}&x=`, []],
])('a relay in a signed code %s', async (_case, url, relays) => {
  expect(await finishFountainContact(await frameOf({ relays: [{ url, key: KEY }] }))).toMatchObject({ relays })
})

it('a code that ran out, or that somebody else signed, adds nobody', async () => {
  expect(await finishFountainContact(await frameOf({ expiresAt: Math.floor(now() / 1000) - 1 }))).toBe('zcc.expired')
  expect(await finishFountainContact(await frameOf({}, friend()))).toBe('zcc.badCode')
})
