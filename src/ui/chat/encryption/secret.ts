/** A secret that two people can read to each other: no letter of it passes for another. */
const ALPHABET = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789'
const SYMBOLS = 20
const PSK_GEN_RE = new RegExp(`^[${ALPHABET}]{4}(?:-[${ALPHABET}]{4}){4}$`)

type Random = (bytes: Uint8Array<ArrayBuffer>) => Uint8Array

export function genStrongPsk(random: Random = (bytes) => crypto.getRandomValues(bytes)): string {
  const symbols = [...random(new Uint8Array(SYMBOLS))].map((byte) => ALPHABET[byte % ALPHABET.length]!).join('')
  return symbols.match(/.{4}/g)!.join('-')
}

/** Only such a secret is strong enough to prove who holds it. */
export const pskIsGenerated = (secret: unknown): boolean => PSK_GEN_RE.test(String(secret ?? '').trim().toUpperCase())
