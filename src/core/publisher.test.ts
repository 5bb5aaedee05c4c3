/*
 * Signs relay lists and release manifests with a random Ed25519 key and checks that the readers
 * return them unchanged and refuse altered, malformed or wrongly signed ones. `readRelayList` and
 * `readReleaseManifest` take the publisher's key as an argument and so get the test key; the two
 * `verify_` wrappers use the keys of the build and appear here in refusals. The public key is
 * derived after `coreInit`, and the signing helpers read it when a test calls them.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import { enc, gConcat } from '../base/bytes.ts'
import { ed25519Public, ed25519Sign, randomBytes } from './binding.ts'
import { LABELS } from './labels.ts'
import { readRelayList, readReleaseManifest, RELEASE_SIGN_PUB, verify_relay_list, verify_release_manifest } from './publisher.ts'
import { coreInit } from './start.ts'

const seed = randomBytes(32)
let publisher: Uint8Array
beforeAll(async () => {
  await coreInit()
  publisher = ed25519Public(seed)
})

const list = (value: unknown) => {
  const body = enc(JSON.stringify(value))
  // The label goes under the signature but not into the artefact, so the reader has to supply the
  // same one.
  return gConcat(body, ed25519Sign(seed, publisher, LABELS.relayList, body))
}
/**
 * The second entry has a number as its address. It is still an object, so it passes the filter and
 * comes back as signed.
 */
const relays = { version: 3, issued_at: 1_700_000_000, relays: [{ addr: 'relay.example:443', key: 'ab'.repeat(32) }, { addr: 7, key: 'ab' }] }

describe('a relay list', () => {
  test('is read when the publisher has signed every byte of it', () => {
    const artifact = list(relays)
    expect(readRelayList(artifact, publisher)).toEqual(relays)
    // Steps of 7 land at least nine times in the 64 bytes of the signature, and in the text before
    // it.
    for (let i = 0; i < artifact.length; i += 7) {
      const changed = artifact.slice()
      changed[i]! ^= 4
      expect(() => readRelayList(changed, publisher), `byte ${i}`).toThrow()
    }
    expect(() => verify_relay_list(artifact)).toThrow()
  })

  // These values are properly signed, so it is the check of the shape that refuses them.
  // `undefined` is sent as null because JSON.stringify would give no text for it.
  test.each([['nothing', undefined], ['no relays', { version: 1, issued_at: 1 }], ['a text as version', { ...relays, version: '3' }], ['a list', []]])(
    'is refused with %s in it', (_case, value) => expect(() => readRelayList(list(value ?? null), publisher)).toThrow(),
  )
  test('is refused empty', () => expect(() => verify_relay_list(new Uint8Array(0))).toThrow())
})

describe('a release manifest', () => {
  const manifest = { v: 1, seq: 12, product: '0.2.127', created: 1, algo: 'sha384', hash: 'x', assets: { '/index.html': 'sha384-AAAA' } }
  const json = enc(JSON.stringify(manifest))
  const sign = (bytes: Uint8Array) => ed25519Sign(seed, publisher, bytes)
  // The signature defaults to one over the bytes given, so a test that changes the content alone
  // still gets past the signature check.
  const read = (bytes: Uint8Array, signature = sign(bytes), key = publisher) => readReleaseManifest(key, bytes, signature, publisher)

  test('is read from exactly the signed bytes', () => {
    expect(read(json)).toEqual(manifest)
    // The same value with other white space: the signature covers the bytes, not what they parse
    // to.
    expect(() => read(enc(JSON.stringify(manifest, null, 1)), sign(json))).toThrow()
    expect(() => read(json, sign(json).subarray(1))).toThrow()
  })

  test('is refused under any key but the one of this build', () => {
    const other = randomBytes(32)
    // Valid under its own key, so the comparison with the publisher's key is what must refuse it.
    const foreign = ed25519Sign(other, ed25519Public(other), json)
    expect(() => read(json, foreign, ed25519Public(other))).toThrow('release key')
    expect(() => read(json, sign(json), publisher.subarray(1))).toThrow()
    // A build without a publisher has a key of zeros, under which nothing verifies.
    expect(() => verify_release_manifest(RELEASE_SIGN_PUB, json, new Uint8Array(64))).toThrow()
  })

  test.each([
    ['no assets', { ...manifest, assets: undefined }], ['half a checkpoint', { ...manifest, ckpt: { point: 'aa' } }], ['no sequence', { ...manifest, seq: null }],
  ])('is refused with %s', (_case, value) => expect(() => read(enc(JSON.stringify(value)))).toThrow('malformed'))
})
