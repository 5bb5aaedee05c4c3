/** Standard base64 with padding. Runs over whole records, so the engine's own conversion is taken where it exists. */
type Native = { toBase64?: () => string }
type NativeFrom = { fromBase64?: (text: string) => Uint8Array }

export function b64enc(bytes: Uint8Array): string {
  const text = (bytes as Native).toBase64?.()
  if (text !== undefined) return text
  let binary = ''
  // More arguments at once overflow the stack of some engines. Spreading them would take five times as long.
  for (let at = 0; at < bytes.length; at += 0x8000) binary += String.fromCharCode.apply(null, bytes.subarray(at, at + 0x8000) as never)
  return btoa(binary)
}

/** White space and missing padding are forgiven; anything else outside the alphabet raises. */
export function b64dec(text: string): Uint8Array {
  const bytes = (Uint8Array as NativeFrom).fromBase64?.(text)
  if (bytes) return bytes
  const binary = atob(text)
  const out = new Uint8Array(binary.length)
  for (let i = 0; i < binary.length; i++) out[i] = binary.charCodeAt(i)
  return out
}
