/**
 * The one place that calls libsodium: its raw functions on one scratch area of its memory. (argon2.ts is the other half.)
 * Every call copies in, works, copies out and zeroes what it used, so no key or plaintext stays behind in there.
 * Everything is synchronous once `startBinding` has completed; before that every call fails at once.
 */
import load, { type Sodium } from 'libsodium-sumo'
import { NOTHING } from '../base/bytes.ts'

export const KEY_LENGTH = 32
export const NONCE_LENGTH = 12
/** What sealing adds to a plaintext. */
export const TAG_LENGTH = 16
export const SIGNATURE_LENGTH = 64
export const KEM_SEED_LENGTH = 64
export const KEM_PUBLIC_LENGTH = 1184
export const KEM_CIPHERTEXT_LENGTH = 1088
const KEM_SECRET_LENGTH = 2400

/** Holds a whole backup frame of 1 MiB with its key and nonce; larger work borrows memory of its own for the call. */
export const SCRATCH_LENGTH = 2 ** 20 + 2 ** 14

let sodium: Sodium | undefined
let scratch = 0
let hmacStateLength = 0

/** `image` is libsodium's code, already verified and compiled; without it the copy inside the package is compiled here. */
export async function startBinding(image?: WebAssembly.Module): Promise<void> {
  if (sodium) return
  const word = new Uint32Array(1)
  const getRandomValue = () => crypto.getRandomValues(word)[0]!
  const loaded = image
    ? await new Promise<Sodium>((resolve, reject) => {
        load({
          getRandomValue,
          instantiateWasm(imports, done) {
            WebAssembly.instantiate(image, imports).then((instance) => done(instance, image), reject)
          },
        }).then(resolve, reject)
      })
    : await load({ getRandomValue })
  if (loaded._sodium_init() < 0) throw new Error('core: the cryptographic library did not start')
  scratch = loaded._malloc(SCRATCH_LENGTH)
  if (!scratch) throw new Error('core: no memory for the cryptographic library')
  hmacStateLength = loaded._crypto_auth_hmacsha256_statebytes()
  sodium = loaded
}

/** Fails before the core has started; operations that answer bad input with an empty form ask this first. */
export function started(): Sodium {
  if (!sodium) throw new Error('core: called before it was started')
  return sodium
}

/** Zeroed when `work` returns, also when it throws. `work` must not borrow again. */
function borrow<T>(length: number, work: (at: number, library: Sodium) => T): T {
  const library = started()
  const own = length > SCRATCH_LENGTH
  const at = own ? library._malloc(length) : scratch
  if (!at) throw new Error('core: out of memory')
  try {
    return work(at, library)
  } finally {
    library.HEAPU8.fill(0, at, at + length)
    if (own) library._free(at)
  }
}

function exact(value: Uint8Array, length: number, name: string): void {
  if (value.length !== length) throw new RangeError(`core: ${name} has ${value.length} bytes instead of ${length}`)
}

function lengthOf(parts: readonly Uint8Array[]): number {
  let length = 0
  for (const part of parts) length += part.length
  return length
}

function put(heap: Uint8Array, at: number, parts: readonly Uint8Array[]): void {
  for (const part of parts) {
    heap.set(part, at)
    at += part.length
  }
}

/** Draws a secret where it will live, without a copy on the way. */
export function fillRandom(into: Uint8Array): Uint8Array {
  // The platform hands out at most 65,536 bytes a call.
  for (let at = 0; at < into.length; at += 65536) crypto.getRandomValues(into.subarray(at, at + 65536) as Uint8Array<ArrayBuffer>)
  return into
}

export const randomBytes = (length: number): Uint8Array => fillRandom(new Uint8Array(length))

/** Uniform in [0, 1), from the secure source: for delays and shuffles that an observer must not predict. */
export function randomFraction(): number {
  const words = crypto.getRandomValues(new Uint32Array(2))
  return (words[0]! * 2 ** 21 + (words[1]! >>> 11)) / 2 ** 53
}

/** Constant time for equal lengths. */
export function sameSecret(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  let difference = 0
  for (let i = 0; i < a.length; i++) difference |= a[i]! ^ b[i]!
  return difference === 0
}

// Hashes and derivations. Parts are hashed one after the other without separators: give them fixed lengths.

export function sha256(...parts: Uint8Array[]): Uint8Array {
  const length = lengthOf(parts)
  return borrow(32 + length, (at, library) => {
    put(library.HEAPU8, at + 32, parts)
    library._crypto_hash_sha256(at, at + 32, length, 0)
    return library.HEAPU8.slice(at, at + 32)
  })
}

/** A hash under way: its state lives with the caller, between calls nothing of it is in the library's memory. */
export function sha256Begin(): Uint8Array {
  const length = started()._crypto_hash_sha256_statebytes()
  return borrow(length, (at, library) => {
    library._crypto_hash_sha256_init(at)
    return library.HEAPU8.slice(at, at + length)
  })
}
export function sha256Update(state: Uint8Array, part: Uint8Array): void {
  borrow(state.length + part.length, (at, library) => {
    put(library.HEAPU8, at, [state, part])
    library._crypto_hash_sha256_update(at, at + state.length, part.length, 0)
    state.set(library.HEAPU8.subarray(at, at + state.length))
  })
}
export function sha256Finish(state: Uint8Array): Uint8Array {
  return borrow(state.length + 32, (at, library) => {
    put(library.HEAPU8, at, [state])
    library._crypto_hash_sha256_final(at, at + state.length)
    return library.HEAPU8.slice(at + state.length, at + state.length + 32)
  })
}

export function hmacSha256(key: Uint8Array, ...parts: Uint8Array[]): Uint8Array {
  const length = lengthOf(parts)
  return borrow(32 + hmacStateLength + key.length + length, (at, library) => {
    const state = at + 32
    const keyAt = state + hmacStateLength
    const messageAt = keyAt + key.length
    library.HEAPU8.set(key, keyAt)
    put(library.HEAPU8, messageAt, parts)
    library._crypto_auth_hmacsha256_init(state, keyAt, key.length)
    library._crypto_auth_hmacsha256_update(state, messageAt, length, 0)
    library._crypto_auth_hmacsha256_final(state, at)
    return library.HEAPU8.slice(at, at + 32)
  })
}

/** Extract and expand in one; `info` says what the result is for (a label, then whatever it is bound to). */
export function hkdfSha256(secret: Uint8Array, salt: Uint8Array, info: Uint8Array | readonly Uint8Array[], length: number): Uint8Array {
  const parts = info instanceof Uint8Array ? [info] : info
  const infoLength = lengthOf(parts)
  return borrow(32 + length + secret.length + salt.length + infoLength, (at, library) => {
    const out = at + 32
    const secretAt = out + length
    const saltAt = secretAt + secret.length
    const infoAt = saltAt + salt.length
    const heap = library.HEAPU8
    heap.set(secret, secretAt)
    heap.set(salt, saltAt)
    put(heap, infoAt, parts)
    library._crypto_kdf_hkdf_sha256_extract(at, saltAt, salt.length, secretAt, secret.length)
    if (library._crypto_kdf_hkdf_sha256_expand(out, length, infoAt, infoLength, at) !== 0) {
      throw new RangeError('core: too much asked of one derivation')
    }
    return library.HEAPU8.slice(out, out + length)
  })
}

const ARGON2ID = 2

/**
 * Argon2id on one lane with a salt of 16 bytes: the keys of argon2.ts in two thirds of the time. But the library's memory
 * grows by what it takes and never shrinks, so this is for threads that end after it. Nothing when there is no such memory.
 */
export function argon2idInPlace(password: Uint8Array, salt: Uint8Array, memoryKiB: number, passes: number): Uint8Array | undefined {
  exact(salt, 16, 'salt')
  const bytes = memoryKiB * 1024
  const key = borrow(48 + password.length, (at, library) => {
    library.HEAPU8.set(salt, at + 32)
    library.HEAPU8.set(password, at + 48)
    const failed = library._crypto_pwhash_argon2id(at, 32, 0, at + 48, password.length, 0, at + 32, passes, 0, bytes, ARGON2ID)
    return failed ? undefined : library.HEAPU8.slice(at, at + 32)
  })
  // The library gives its blocks back as they are. What asks for as much again gets the same place.
  const library = started()
  const place = library._malloc(bytes)
  if (place) library.HEAPU8.fill(0, place, place + bytes)
  library._free(place)
  return key
}

// ChaCha20-Poly1305 (RFC 8439): the tag is the last 16 bytes. One key never seals twice with the same nonce.

export function aeadSeal(key: Uint8Array, nonce: Uint8Array, plaintext: Uint8Array, data: Uint8Array = NOTHING): Uint8Array {
  return borrow(AEAD_DATA + data.length + plaintext.length + TAG_LENGTH, (at, library) => {
    const textAt = layAead(library.HEAPU8, at, key, nonce, data, plaintext)
    library._crypto_aead_chacha20poly1305_ietf_encrypt(
      textAt, 0, textAt, plaintext.length, 0, at + AEAD_DATA, data.length, 0, 0, at + KEY_LENGTH, at,
    )
    return library.HEAPU8.slice(textAt, textAt + plaintext.length + TAG_LENGTH)
  })
}

/** Nothing when the bytes do not authenticate: for callers that try several keys. */
export function aeadTryOpen(
  key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, data: Uint8Array = NOTHING,
): Uint8Array | undefined {
  if (sealed.length < TAG_LENGTH) return undefined
  if (sealed.length > SCRATCH_LENGTH && data.length <= STEP) return openInSteps(key, nonce, sealed, data)
  return borrow(AEAD_DATA + data.length + sealed.length, (at, library) => {
    const textAt = layAead(library.HEAPU8, at, key, nonce, data, sealed)
    const failed = library._crypto_aead_chacha20poly1305_ietf_decrypt(
      textAt, 0, 0, textAt, sealed.length, 0, at + AEAD_DATA, data.length, 0, at + KEY_LENGTH, at,
    )
    return failed ? undefined : library.HEAPU8.slice(textAt, textAt + sealed.length - TAG_LENGTH)
  })
}

/** Whole blocks of the cipher, and of what authenticates them. */
const STEP = 2 ** 16
const BLOCK = 64

/**
 * The same for megabytes, such as the record at a start: as one call they run to their end in code that the engine has only
 * compiled in haste, and in as much new memory, which the library never gives back.
 */
function openInSteps(key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, data: Uint8Array): Uint8Array | undefined {
  const stateLength = started()._crypto_onetimeauth_poly1305_statebytes()
  const length = sealed.length - TAG_LENGTH
  const plain = new Uint8Array(length)
  const isTrue = borrow(stateLength + BLOCK + AEAD_DATA + STEP, (state, library) => {
    const heap = library.HEAPU8
    const block = state + stateLength
    const keyAt = block + BLOCK
    const nonceAt = keyAt + KEY_LENGTH
    const partAt = layAead(heap, keyAt, key, nonce, NOTHING, NOTHING)
    library._crypto_stream_chacha20_ietf(block, BLOCK, 0, nonceAt, keyAt)
    library._crypto_onetimeauth_poly1305_init(state, block)
    /** Filled up with zeros to whole blocks of 16 bytes. */
    const authenticate = (part: Uint8Array): void => {
      heap.set(part, partAt)
      const end = Math.ceil(part.length / 16) * 16
      heap.fill(0, partAt + part.length, partAt + end)
      library._crypto_onetimeauth_poly1305_update(state, partAt, end, 0)
    }
    authenticate(data)
    for (let at = 0; at < length; at += STEP) {
      const part = sealed.subarray(at, Math.min(at + STEP, length))
      authenticate(part)
      library._crypto_stream_chacha20_ietf_xor_ic(partAt, partAt, part.length, 0, nonceAt, 1 + at / BLOCK, keyAt)
      plain.set(heap.subarray(partAt, partAt + part.length), at)
    }
    authenticate(new Uint8Array(BigUint64Array.of(BigInt(data.length), BigInt(length)).buffer))
    library._crypto_onetimeauth_poly1305_final(state, block)
    return sameSecret(heap.subarray(block, block + TAG_LENGTH), sealed.subarray(length))
  })
  if (isTrue) return plain
  // Nobody gets to see what was not proved.
  plain.fill(0)
  return undefined
}

const AEAD_DATA = KEY_LENGTH + NONCE_LENGTH

/** Key, nonce, data and text in a row; gives the place of the text, where the result will stand too. */
function layAead(heap: Uint8Array, at: number, key: Uint8Array, nonce: Uint8Array, data: Uint8Array, text: Uint8Array): number {
  exact(key, KEY_LENGTH, 'key')
  exact(nonce, NONCE_LENGTH, 'nonce')
  heap.set(key, at)
  heap.set(nonce, at + KEY_LENGTH)
  heap.set(data, at + AEAD_DATA)
  heap.set(text, at + AEAD_DATA + data.length)
  return at + AEAD_DATA + data.length
}

export function aeadOpen(key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, data: Uint8Array = NOTHING): Uint8Array {
  const plaintext = aeadTryOpen(key, nonce, sealed, data)
  if (!plaintext) throw new Error('core: sealed bytes do not open')
  return plaintext
}

// X25519 (RFC 7748). A secret is any 32 random bytes.

export function x25519Public(secret: Uint8Array): Uint8Array {
  exact(secret, KEY_LENGTH, 'secret')
  return borrow(64, (at, library) => {
    library.HEAPU8.set(secret, at)
    library._crypto_scalarmult_curve25519_base(at + 32, at)
    return library.HEAPU8.slice(at + 32, at + 64)
  })
}

/** Fails on a public key of small order, which would make the result known to everybody. */
export function x25519(secret: Uint8Array, publicKey: Uint8Array): Uint8Array {
  exact(secret, KEY_LENGTH, 'secret')
  exact(publicKey, KEY_LENGTH, 'public key')
  return borrow(96, (at, library) => {
    library.HEAPU8.set(secret, at)
    library.HEAPU8.set(publicKey, at + 32)
    if (library._crypto_scalarmult_curve25519(at + 64, at, at + 32) !== 0) throw new Error('core: unusable public key')
    return library.HEAPU8.slice(at + 64, at + 96)
  })
}

// Ed25519 (RFC 8032). A secret is its 32-byte seed.

export function ed25519Public(seed: Uint8Array): Uint8Array {
  exact(seed, KEY_LENGTH, 'seed')
  return borrow(128, (at, library) => {
    library.HEAPU8.set(seed, at)
    library._crypto_sign_seed_keypair(at + 32, at + 64, at)
    return library.HEAPU8.slice(at + 32, at + 64)
  })
}

/** `publicKey` must be the one of `seed`: a signature under another one would give the seed away. */
export function ed25519Sign(seed: Uint8Array, publicKey: Uint8Array, ...message: Uint8Array[]): Uint8Array {
  exact(seed, KEY_LENGTH, 'seed')
  exact(publicKey, KEY_LENGTH, 'public key')
  const length = lengthOf(message)
  return borrow(128 + length, (at, library) => {
    library.HEAPU8.set(seed, at)
    library.HEAPU8.set(publicKey, at + 32)
    put(library.HEAPU8, at + 128, message)
    library._crypto_sign_detached(at + 64, 0, at + 128, length, 0, at)
    return library.HEAPU8.slice(at + 64, at + 128)
  })
}

/** Never fails: false for anything that is not a good signature, wrong lengths included. */
export function ed25519Verify(publicKey: Uint8Array, signature: Uint8Array, ...message: Uint8Array[]): boolean {
  started()
  if (publicKey.length !== KEY_LENGTH || signature.length !== SIGNATURE_LENGTH) return false
  const length = lengthOf(message)
  return borrow(96 + length, (at, library) => {
    library.HEAPU8.set(signature, at)
    library.HEAPU8.set(publicKey, at + 64)
    put(library.HEAPU8, at + 96, message)
    return library._crypto_sign_verify_detached(at, at + 96, length, 0, at + 64) === 0
  })
}

// ML-KEM-768 (FIPS 203). A secret is its 64-byte seed: the 2,400 bytes it expands to exist only during a call.

export function kemPublic(seed: Uint8Array): Uint8Array {
  exact(seed, KEM_SEED_LENGTH, 'seed')
  return borrow(KEM_SEED_LENGTH + KEM_SECRET_LENGTH + KEM_PUBLIC_LENGTH, (at, library) => {
    const publicAt = at + KEM_SEED_LENGTH + KEM_SECRET_LENGTH
    library.HEAPU8.set(seed, at)
    library._crypto_kem_mlkem768_seed_keypair(publicAt, at + KEM_SEED_LENGTH, at)
    return library.HEAPU8.slice(publicAt, publicAt + KEM_PUBLIC_LENGTH)
  })
}

/** Fails on bytes that are no public key. `chance`, 32 bytes, is for published vectors only. */
export function kemEncapsulate(publicKey: Uint8Array, chance?: Uint8Array): { ciphertext: Uint8Array; shared: Uint8Array } {
  exact(publicKey, KEM_PUBLIC_LENGTH, 'public key')
  return borrow(64 + KEM_PUBLIC_LENGTH + KEM_CIPHERTEXT_LENGTH, (at, library) => {
    const publicAt = at + 64
    const ciphertextAt = publicAt + KEM_PUBLIC_LENGTH
    if (chance) library.HEAPU8.set(chance, at)
    else fillRandom(library.HEAPU8.subarray(at, at + 32))
    library.HEAPU8.set(publicKey, publicAt)
    if (library._crypto_kem_mlkem768_enc_deterministic(ciphertextAt, at + 32, publicAt, at) !== 0) {
      throw new Error('core: unusable post-quantum key')
    }
    const heap = library.HEAPU8
    return {
      ciphertext: heap.slice(ciphertextAt, ciphertextAt + KEM_CIPHERTEXT_LENGTH),
      shared: heap.slice(at + 32, at + 64),
    }
  })
}

/** A forged ciphertext gives another secret, not an error: what is sealed under it then does not open. */
export function kemDecapsulate(seed: Uint8Array, ciphertext: Uint8Array): Uint8Array {
  exact(seed, KEM_SEED_LENGTH, 'seed')
  exact(ciphertext, KEM_CIPHERTEXT_LENGTH, 'ciphertext')
  return borrow(KEM_SEED_LENGTH + 32 + KEM_SECRET_LENGTH + KEM_PUBLIC_LENGTH + KEM_CIPHERTEXT_LENGTH, (at, library) => {
    const sharedAt = at + KEM_SEED_LENGTH
    const secretAt = sharedAt + 32
    const publicAt = secretAt + KEM_SECRET_LENGTH
    const ciphertextAt = publicAt + KEM_PUBLIC_LENGTH
    library.HEAPU8.set(seed, at)
    library.HEAPU8.set(ciphertext, ciphertextAt)
    library._crypto_kem_mlkem768_seed_keypair(publicAt, secretAt, at)
    library._crypto_kem_mlkem768_dec(sharedAt, ciphertextAt, secretAt)
    return library.HEAPU8.slice(sharedAt, sharedAt + 32)
  })
}

/**
 * The first try number from `start` on, below `start + tries`, for which SHA-256(prefix, number as 8 bytes big-endian)
 * begins with `bits` zero bits; -1 when there is none. Numbers run past 32 bits for heavy work.
 */
export function grind(prefix: Uint8Array, bits: number, start: number, tries: number): number {
  const length = prefix.length + 8
  return borrow(32 + length, (at, library) => {
    const heap = library.HEAPU8
    const numberAt = at + 32 + prefix.length
    heap.set(prefix, at + 32)
    const view = new DataView(heap.buffer)
    for (let number = start; number < start + tries; number++) {
      view.setUint32(numberAt, Math.floor(number / 2 ** 32))
      view.setUint32(numberAt + 4, number >>> 0)
      library._crypto_hash_sha256(at, at + 32, length, 0)
      if (zeroBits(view, at) >= bits) return number
    }
    return -1
  })
}

/** Whether `number` is a proof of `bits` bits for `prefix`, as `grind` finds them. */
export function grindHolds(prefix: Uint8Array, bits: number, number: number): boolean {
  return Number.isSafeInteger(number) && number >= 0 && grind(prefix, bits, number, 1) === number
}

function zeroBits(view: DataView, at: number): number {
  const high = Math.clz32(view.getUint32(at))
  return high < 32 ? high : 32 + Math.clz32(view.getUint32(at + 4))
}

/** For the diagnostics: how much working memory the library holds. */
export function workingMemory(): { readonly buffer: ArrayBufferLike } {
  const library = started()
  return { get buffer() { return library.HEAPU8.buffer } }
}
