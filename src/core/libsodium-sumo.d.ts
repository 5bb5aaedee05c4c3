/** The raw calls of libsodium that the binding uses. Pointers are offsets into HEAPU8; 64-bit lengths come as two halves. */
declare module 'libsodium-sumo' {
  // Apart from the calls that return a size or an address, a result of 0 means success and -1
  // failure. Nothing throws, so the caller has to look at each result that can fail.
  export interface Sodium {
    /** Replaced when the memory grows: read it anew in each call. */
    readonly HEAPU8: Uint8Array
    /**
     * Returns 0 when there is no room. The call may grow the memory, which makes views of HEAPU8
     * taken earlier useless.
     */
    _malloc(bytes: number): number
    /**
     * Does not wipe: secrets have to be overwritten before their memory is given back.
     */
    _free(at: number): void
    /**
     * Must come before the other library calls; gives 1, not an error, when it has run already.
     */
    _sodium_init(): number
    /**
     * `out` needs 16 bytes more than the message, for the tag. `secretNonce` is unused and takes
     * 0.
     */
    _crypto_aead_chacha20poly1305_ietf_encrypt(
      out: number, outLength: number, message: number, messageLow: number, messageHigh: number,
      data: number, dataLow: number, dataHigh: number, secretNonce: number, nonce: number, key: number,
    ): number
    /**
     * Here `secretNonce` stands before the sealed bytes, not after the data. A tag that does not
     * fit gives -1.
     */
    _crypto_aead_chacha20poly1305_ietf_decrypt(
      out: number, outLength: number, secretNonce: number, sealed: number, sealedLow: number, sealedHigh: number,
      data: number, dataLow: number, dataHigh: number, nonce: number, key: number,
    ): number
    _crypto_stream_chacha20_ietf(out: number, low: number, high: number, nonce: number, key: number): number
    /**
     * Blocks are 64 bytes, and the AEAD keeps block 0 for its Poly1305 key. Text from byte 128 on
     * therefore starts at block 1 + 128 / 64 = 3.
     */
    _crypto_stream_chacha20_ietf_xor_ic(
      out: number, message: number, low: number, high: number, nonce: number, firstBlock: number, key: number,
    ): number
    _crypto_onetimeauth_poly1305_statebytes(): number
    /**
     * The key may serve for one message only.
     */
    _crypto_onetimeauth_poly1305_init(state: number, key: number): number
    _crypto_onetimeauth_poly1305_update(state: number, message: number, low: number, high: number): number
    _crypto_onetimeauth_poly1305_final(state: number, out: number): number
    _crypto_hash_sha256(out: number, message: number, low: number, high: number): number
    _crypto_hash_sha256_statebytes(): number
    _crypto_hash_sha256_init(state: number): number
    _crypto_hash_sha256_update(state: number, message: number, low: number, high: number): number
    _crypto_hash_sha256_final(state: number, out: number): number
    _crypto_auth_hmacsha256_statebytes(): number
    _crypto_auth_hmacsha256_init(state: number, key: number, keyLength: number): number
    _crypto_auth_hmacsha256_update(state: number, message: number, low: number, high: number): number
    _crypto_auth_hmacsha256_final(state: number, out: number): number
    _crypto_kdf_hkdf_sha256_extract(out: number, salt: number, saltLength: number, secret: number, secretLength: number): number
    /**
     * `key` is the 32-byte result of extract, and `length` may be at most 255 × 32 = 8160.
     */
    _crypto_kdf_hkdf_sha256_expand(out: number, length: number, info: number, infoLength: number, key: number): number
    /**
     * Memory is counted in bytes, not KiB: 19 MiB is 19,922,944. The salt must be 16 bytes, and
     * there is one lane.
     */
    _crypto_pwhash_argon2id(
      out: number, low: number, high: number, password: number, passwordLow: number, passwordHigh: number, salt: number,
      passesLow: number, passesHigh: number, memory: number, algorithm: number,
    ): number
    _crypto_scalarmult_curve25519_base(out: number, secret: number): number
    /**
     * Gives -1 when the shared secret comes out as all zeros.
     */
    _crypto_scalarmult_curve25519(out: number, secret: number, point: number): number
    /**
     * The secret key takes 64 bytes: the seed, then the public key.
     */
    _crypto_sign_seed_keypair(publicKey: number, secretKey: number, seed: number): number
    _crypto_sign_detached(signature: number, lengthAt: number, message: number, low: number, high: number, secretKey: number): number
    _crypto_sign_verify_detached(signature: number, message: number, low: number, high: number, publicKey: number): number
    _crypto_kem_mlkem768_seed_keypair(publicKey: number, secretKey: number, seed: number): number
    /**
     * The same seed and public key give the same ciphertext and secret, so the seed must be fresh
     * and random.
     */
    _crypto_kem_mlkem768_enc_deterministic(ciphertext: number, shared: number, publicKey: number, seed: number): number
    /**
     * A changed ciphertext is no error here: it yields another secret, and only the AEAD opened
     * with it fails.
     */
    _crypto_kem_mlkem768_dec(shared: number, ciphertext: number, secretKey: number): number
  }
  export interface SodiumOptions {
    getRandomValue(): number
    instantiateWasm?(imports: WebAssembly.Imports, done: (instance: WebAssembly.Instance, module: WebAssembly.Module) => void): void
  }
  export default function load(options?: SodiumOptions): Promise<Sodium>
}
