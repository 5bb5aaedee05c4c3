/**
 * Small sites behind domains. Servers say under the name how they are reached, sealed for the exits that lead to them; a window of
 * the shell opens the site through one. What a site learns of its visitor is a key of its own for each site and registration.
 */
import { enc, gConcat, hex } from '../base/bytes.ts'
import { hkdfSha256 } from '../core/index.ts'
import { digest, NET } from './hashes.ts'
import type { Payload } from './records.ts'

type Hex = string

/** What one server says, as it stands in its record. Its addresses are for exits to read. */
interface SiteRecord {
  xwing_pk: Hex
  noise_pk: Hex
  /** By the first eight bytes of their rows. */
  exits: readonly Hex[]
}
export interface Site {
  xwing_pk: Hex
  noise_pk: Hex
  exits: readonly Hex[]
  lanes: readonly { lane: number; exits: readonly Hex[] }[]
}

const isHex = (value: unknown, digits: number): value is Hex => typeof value === 'string' && value.length === digits && /^[0-9a-f]*$/.test(value)

function readSite(payload: Payload | undefined): SiteRecord | undefined {
  const { xwing_pk, noise_pk, exits } = (payload?.site ?? {}) as Partial<Record<keyof SiteRecord, unknown>>
  if (!isHex(xwing_pk, 2432) || !isHex(noise_pk, 64) || !Array.isArray(exits)) return undefined
  return { xwing_pk, noise_pk, exits: exits.filter((one) => isHex(one, 16)).slice(0, 32) }
}

/** From what the lanes of a domain say, the newest first: whoever speaks for another site than that one is no part of it. */
export function siteOf(lanes: readonly { lane: number; payload: Payload | undefined }[]): Site | undefined {
  const found = lanes.flatMap(({ lane, payload }) => {
    const site = readSite(payload)
    return site ? [{ lane, ...site }] : []
  })
  const [first] = found
  if (!first) return undefined
  const { xwing_pk, noise_pk } = first
  const same = found.filter((one) => one.xwing_pk === xwing_pk && one.noise_pk === noise_pk)
  return {
    xwing_pk, noise_pk, exits: [...new Set(same.flatMap(({ exits }) => exits))], lanes: same.map(({ lane, exits }) => ({ lane, exits })),
  }
}

export interface TicketInput {
  zone: number
  label: string
  /** Empty for the domain itself. */
  sub: string
  map_key: Hex
  display: string
  path: string
  lanes: Site['lanes']
  xwing_pk: Hex
  noise_pk: Hex
  exits: readonly Hex[]
  /** The relay that the window begins with: its address, "#", and its key. */
  entry_pin: string
  strings: readonly (readonly [key: string, text: string])[]
  remember: boolean
}

/** What a shell's window opens a site with. */
export const siteTicket = (input: TicketInput): string =>
  JSON.stringify({ v: 2, net: NET, ...input, origin_id: hex(digest('site/origin', enc(`${input.map_key} ${input.sub}`))) })

// Signing in

/** Where the account keeps what it remembers of a site: nobody without the account's secret finds the name in it. */
export const siteKey = (master: Uint8Array, host: string): Hex => hex(hkdfSha256(master, digest('site/record', Uint8Array.of(NET)), enc(host), 16))
/** What a saved consent belongs to. A domain that somebody else takes later is another site. */
export const siteTag = (master: Uint8Array, host: string, line: Uint8Array): Hex =>
  hex(hkdfSha256(master, digest('site/tag', Uint8Array.of(NET)), gConcat(line, enc(host)), 16))
/** The secret that one account signs in with. Whoever takes it wipes it. */
export const siteSecret = (master: Uint8Array, host: string, line: Uint8Array, account: number): Uint8Array =>
  hkdfSha256(master, digest('site/login', Uint8Array.of(NET)), gConcat(line, Uint8Array.of(account >>> 24, account >>> 16, account >>> 8, account), enc(host)), 64)
