/** The colour and letters that stand for a person without a picture. */
import { account_key_to_address_legacy } from '../core/index.ts'
import { state } from '../state/state.ts'
import type { Contact } from '../state/types.ts'

/** Spreads texts over the hues with 32-bit FNV-1a; saturation and lightness stay where white letters read well. */
export function avatarColor(seed: string): string {
  let hash = 2166136261
  for (let i = 0; i < seed.length; i++) hash = Math.imul(hash ^ seed.charCodeAt(i), 16777619) >>> 0
  return `hsl(${hash % 360} ${58 + ((hash >>> 9) % 20)}% ${52 + ((hash >>> 17) % 12)}%)`
}

/** Seeded by the older form of the address, so that a person keeps the colour they always had. */
export function colorOfKey(sign: Uint8Array): string {
  try {
    return avatarColor(account_key_to_address_legacy(sign))
  } catch {
    return avatarColor('')
  }
}

export function colorOf(c: Contact): string {
  if (c.saved) return 'var(--accent)'
  return (c._color ??= colorOfKey(c.sign!))
}

export const myColor = (): string => (state.mySign ? colorOfKey(state.mySign) : avatarColor('zelna'))

/** Two letters, or the one sign that takes the room of both: never half an emoji. */
export function initials(name: string | undefined): string {
  if (!name) return '?'
  // Of a username the letters, and not the sign that all of them have.
  const [first = '', second = ''] = name.trim().replace(/^@(?=.)/, '')
  return (first.length + second.length > 2 ? first : first + second).toUpperCase()
}
