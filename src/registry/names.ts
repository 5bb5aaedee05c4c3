/** From a written name to what relays know it by. They see the index alone, and only who guesses the name can make it. */
import { enc } from '../base/bytes.ts'
import { deriveArgon2id, hkdfSha256, link_parse, ZONE_NICK, ZONES } from '../core/index.ts'
import { digest, NET } from './hashes.ts'
import { Refusal } from './refusal.ts'

export interface Name {
  /** "@anna" or "anna.zelna". */
  text: string
  label: string
  zone: number
}

/** Argon2id on one lane; 32 bytes. */
export type Derive = (password: Uint8Array, salt: Uint8Array, memoryKiB: number, passes: number) => Uint8Array

const MEMORY_KIB = 19 * 1024
const PASSES = 2

export function parseName(text: string): Name {
  const parsed = link_parse(text)
  try {
    if (parsed.kind !== 'name' || parsed.form !== 'bare') throw new Refusal('name', 'NoName')
    const { zone, label } = parsed
    const isNick = zone === 'nick'
    return { text: isNick ? `@${label}` : `${label}.${zone}`, label, zone: zoneNumber(zone) }
  } finally {
    parsed.free()
  }
}

/** "nick" for usernames, else a domain's ending. */
export const zoneNumber = (zone: string): number => (zone === 'nick' ? ZONE_NICK : ZONES.find(([suffix]) => suffix === zone)![1])
/** Nothing for a number that this version does not know. */
export const zoneName = (number: number): string | undefined =>
  number === ZONE_NICK ? 'nick' : ZONES.find(([, known]) => known === number)?.[0]

export const FREE_TIER = 5
/** What a name costs follows from its length: 5 is paid by work alone. */
export function tierOf(label: string): number {
  return label.length <= 2 ? 1 : Math.min(label.length - 1, FREE_TIER)
}

export interface Blind {
  index: Uint8Array
  /** Opens what stands under the name: whoever knows the name can make it. */
  recordKey: Uint8Array
}

/** Slow on purpose: guessing names from their indexes costs as much for each. In a thread `derive` takes less time. */
export function blind(text: string, derive: Derive = inOwnMemory): Blind {
  const secret = derive(enc(text), digest('blind').subarray(0, 16), MEMORY_KIB, PASSES)
  return { index: digest('index', secret), recordKey: hkdfSha256(secret, digest('records'), Uint8Array.of(NET), 32) }
}

const inOwnMemory: Derive = (password, salt, memoryKiB, passes) => deriveArgon2id({ password, salt, memoryKiB, passes, lanes: 1 })

/** Where the registry keeps a name. */
export const mapKey = (index: Uint8Array, tier: number): Uint8Array => digest('map/key2', index, Uint8Array.of(tier))
