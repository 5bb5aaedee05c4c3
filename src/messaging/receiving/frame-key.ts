/**
 * A fingerprint of an unsealed ratchet frame: copies of one frame unseal to the same bytes. It is asked before anything is
 * decrypted, so two different frames must never share it; hence two 32-bit hashes.
 */
export function frameKey(bytes: Uint8Array): string {
  let a = 0x811c9dc5
  let b = 0xc2b2ae35
  for (const byte of bytes) {
    a = Math.imul(a ^ byte, 0x01000193)
    b = Math.imul(b ^ byte, 0x85ebca77)
  }
  return `${(a >>> 0).toString(16)}:${(b >>> 0).toString(16)}`
}
