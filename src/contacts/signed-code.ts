/** A contact that vouches for itself, in one code: its address, until when it holds, and relays that reach it. */
import { bytesEq } from '../base/bytes.ts'
import { now } from '../base/time.ts'
import { group_verify } from '../core/index.ts'
import { parseServers } from '../net/index.ts'
import { Decoder, ensureZCC1, sha256First8 } from '../optical/index.ts'
import { readCard } from './add.ts'

/** The first byte of a payload that carries one. */
const CONTACT_MAGIC = 0x43
const MAX_BYTES = 2048

export interface SignedContact {
  address: string
  /** To be offered, never added unasked: whoever runs a relay sees who connects. */
  relays: { url: string; key: string }[]
}

/**
 * `'none'`: this frame alone says nothing. Nothing at all: a whole payload of another kind, or a broken one. Any other
 * text is the key of what to say.
 */
export async function finishFountainContact(frame: Uint8Array): Promise<SignedContact | 'none' | 'zcc.expired' | 'zcc.badCode' | 'scan.notCard' | undefined> {
  const reader = new Decoder()
  if (!reader.push(frame)) return 'none'
  const payload = reader.assemble()!
  const body = payload.subarray(1)
  if (payload[0] !== CONTACT_MAGIC || !body.length || body.length > MAX_BYTES) return undefined
  if (!bytesEq(await sha256First8(payload), reader.hash)) return undefined
  const decoded = await ensureZCC1().then((codes) => codes?.decodeContactPayload(body)).catch(() => undefined)
  if (!decoded) return undefined

  if (decoded.expiresAt && decoded.expiresAt * 1000 < now()) return 'zcc.expired'
  const card = readCard(decoded.contact)
  if (!card) return 'scan.notCard'
  if (!group_verify(card.sign, decoded.canonical, decoded.sig)) return 'zcc.badCode'
  return { address: card.canon, relays: decoded.relays.flatMap(asAdded) }
}

/** As the own list will name it: a text that hides a second relay, or another key, is none that one could agree to. */
function asAdded({ url, key }: SignedContact['relays'][number]): SignedContact['relays'] {
  const found = parseServers(`${url}?key=${key}`, true)
  return found.length === 1 && found[0]!.key === key ? [{ url: found[0]!.url, key }] : []
}
