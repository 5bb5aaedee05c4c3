/** Opens what the core has sealed by following the page in key-schedule.ts word for word, with another library. */
import { createDecipheriv, createHash, createHmac, createPrivateKey, createPublicKey, diffieHellman, hkdfSync } from 'node:crypto'
import { beforeAll, expect, test } from 'vitest'
import { Account } from './accounts.ts'
import { kemDecapsulate } from './binding.ts'
import { writeContent, readInitial } from './contents.ts'
import { envelopeOf, initiate, person, write } from './people.fixture.ts'
import { session_recv_mailbox, session_seed, session_sid, set_delivery_v2 } from './sessions.ts'
import { coreInit } from './start.ts'

// Handing back what coreInit returns lets vitest wait for it if it is a promise, before the first
// call into the core.
beforeAll(() => coreInit())

const none = Buffer.alloc(0)
const H = (...parts: Uint8Array[]) => createHash('sha256').update(Buffer.concat(parts)).digest()
const HMAC = (key: Uint8Array, ...parts: Uint8Array[]) => createHmac('sha256', key).update(Buffer.concat(parts)).digest()
const HKDF = (secret: Uint8Array, salt: Uint8Array, info: Uint8Array, length: number) =>
  Buffer.from(hkdfSync('sha256', secret, salt, info, length))
/**
 * Written out again and not taken from LABELS, so a label changed in the core alone makes this
 * test fail.
 */
const label = (text: string) => Buffer.from(`Zelna/v1/${text}`)

/**
 * Node's key objects are built here from DER, so each raw 32-byte key gets the fixed head of its
 * format in front.
 */
function X25519(secret: Uint8Array, key: Uint8Array): Buffer {
  const der = (head: string, bytes: Uint8Array) => Buffer.concat([Buffer.from(head, 'hex'), bytes])
  return diffieHellman({
    privateKey: createPrivateKey({ key: der('302e020100300506032b656e04220420', secret), format: 'der', type: 'pkcs8' }),
    publicKey: createPublicKey({ key: der('302a300506032b656e032100', key), format: 'der', type: 'spki' }),
  })
}

/**
 * The last 16 bytes of `sealed` are the tag: 144 bytes hold 128 of text. final() throws when key,
 * nonce, data or tag do not fit, so a wrong derivation ends the test at once.
 */
function open(key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, data: Uint8Array): Buffer {
  const cipher = createDecipheriv('chacha20-poly1305', key, nonce, { authTagLength: 16 })
  cipher.setAuthTag(sealed.subarray(-16))
  cipher.setAAD(data, { plaintextLength: sealed.length - 16 })
  return Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()])
}

// A's envelope comes from the core, and the test then stands in B's place with B's secrets. Only
// the KEM step and the reading and writing of contents still go through the core's own functions.
test('the page of the key schedule is what the code does', () => {
  // The mailbox checks at the end use the mail label, which belongs to this form of delivery.
  set_delivery_v2(true)
  const [a, b] = [person(), person()]
  const text = new Uint8Array(128).fill(65)
  const own = new Account(b.account)
  const envelope = envelopeOf(initiate(a, b, text).request)

  // Sealed sender: box id 16, form 1, eph 32, generation 4, ciphertext 1088
  const head = envelope.subarray(16, 1141)
  // The offsets add up from the sizes above: form at 16, eph from 17 to 49, generation to 53,
  // ciphertext to 1141. The sealed part takes the rest.
  const pqSecret = (ciphertext: Uint8Array) => kemDecapsulate(own.current.pqSeed, ciphertext)
  // The KEM secret goes first. The other order would be just as long and give another key.
  const sealShared = Buffer.concat([pqSecret(envelope.subarray(53, 1141)), X25519(own.agreementSecret, envelope.subarray(17, 49))])
  const sealKey = HKDF(sealShared, none, Buffer.concat([label('Seal/hybrid'), H(head, own.agreement)]), 32)
  // A nonce of zeros may stand here because each seal has a key of its own. The box id lies
  // outside `head` and is bound as associated data instead.
  const initial = readInitial(open(sealKey, Buffer.alloc(12), envelope.subarray(1141), envelope.subarray(0, 16)))

  // Agreement
  const shared = Buffer.concat([
    Buffer.alloc(32, 0xff),
    X25519(own.current.secret, initial.agreement),
    X25519(own.agreementSecret, initial.eph),
    X25519(own.current.secret, initial.eph),
    X25519(own.oneTime(initial.oneTimeId!)!.secret, initial.eph),
    pqSecret(initial.kem!.ciphertext),
  ])
  const agreed = HKDF(shared, none, label('Session/agreement'), 64)
  const [root, seed] = [agreed.subarray(0, 32), agreed.subarray(32)]
  // The frame is left out because it authenticates this digest and cannot be part of it. Writing
  // the rest again must give the very bytes that A hashed.
  const parties = H(label('Session/parties'), own.identity, own.agreement, writeContent({ ...initial, frame: none }))
  expect(session_seed(a.session)).toEqual(new Uint8Array(seed))
  expect(session_sid(a.session)).toEqual(new Uint8Array(H(label('Session/id'), seed).subarray(0, 8)))

  // Frames: header 40 (ratchet key, chain before, number), nonce 12
  const { frame } = initial
  // B's first ratchet step: its prekey against the ratchet key in the first 32 bytes of the
  // header, salted with the agreed root. The first half, the next root, is not needed for one
  // message.
  const chain = HKDF(X25519(own.current.secret, frame.subarray(0, 32)), root, label('Session/ratchet'), 64).subarray(32)
  const messageKey = HMAC(chain, Buffer.of(1))
  // Bytes 0 to 40 are the header, 40 to 52 the nonce, and the rest is text and tag. Nothing
  // follows the header in the associated data, as this frame came in an initial.
  const opened = open(messageKey, frame.subarray(40, 52), frame.subarray(52), Buffer.concat([parties, frame.subarray(0, 40)]))
  expect(new Uint8Array(opened)).toEqual(text)

  // Mailboxes: the id hashes the Ed25519 key made from this seed
  const direction = HMAC(seed, label('Session/mail-boxes'), a.sign, b.sign)
  const boxSeed = HMAC(direction, Buffer.alloc(8))
  const edSecret = Buffer.concat([Buffer.from('302e020100300506032b657004220420', 'hex'), boxSeed])
  const edPublic = createPublicKey(createPrivateKey({ key: edSecret, format: 'der', type: 'pkcs8' }))
  // The last 32 bytes of the exported key are the raw public key.
  const box = H(Buffer.from('Zelna/v1/MailId\0'), edPublic.export({ format: 'der', type: 'spki' }).subarray(-32)).subarray(0, 16)
  // The top bit of an id is cleared, so 0xc5 would become 0x45.
  box[0]! &= 0x7f
  expect(session_recv_mailbox(a.session, a.sign, b.sign, 0)).toEqual(new Uint8Array(box))
  // A's first write after the initial goes to box 0, and the id stands in clear at the start of
  // the envelope.
  expect(envelopeOf(write(a, text).request).subarray(0, 16)).toEqual(new Uint8Array(box))
})
