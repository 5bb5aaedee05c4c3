/**
 * Conduits: where two people who call each other meet on a relay. A conduit's id follows from two tokens, one for each side.
 * Whoever attaches shows his own and names the other by its hash: the id alone, which more relays may see, opens no slot.
 */
import { bytesEq } from '../base/bytes.ts'
import type { Hash } from './parts.ts'
import type { RequestOf } from './requests.ts'
import { label } from './statements.ts'

export const conduitToken = (token: Uint8Array, hash: Hash): Uint8Array => hash(label('ConduitToken'), token).slice(0, 16)

/** From the hashes of both tokens. */
export const conduitId = (creator: Uint8Array, joiner: Uint8Array, hash: Hash): Uint8Array =>
  hash(label('ConduitId'), creator, joiner).slice(0, 16)

/** Whose slot an attach asks for; nothing when its tokens are not those of the conduit. */
export function conduitRole(
  { conduit, token, otherTokenHash }: Pick<RequestOf<'CallAttach'>, 'conduit' | 'token' | 'otherTokenHash'>, hash: Hash,
): 'creator' | 'joiner' | undefined {
  const own = conduitToken(token, hash)
  if (bytesEq(conduitId(own, otherTokenHash, hash), conduit)) return 'creator'
  return bytesEq(conduitId(otherTokenHash, own, hash), conduit) ? 'joiner' : undefined
}

/** How a relay is named where 32 bytes are too many: by the head of its key. */
export const relayId = (key: Uint8Array): Uint8Array => key.slice(0, 8)
