/**
 * Statements that the identity key vouches for outside the sessions, and the number that two people compare. Each signer
 * takes only messages that begin with its own domain: nobody can turn the identity key into a signing service.
 */
import { enc, exactly, NOTHING, u64be } from '../base/bytes.ts'
import { Account } from './accounts.ts'
import { ed25519Sign, ed25519Verify, hkdfSha256, sha256 } from './binding.ts'
import { LABELS } from './labels.ts'
import { ordered } from './local.ts'

function signerOf(domain: string): (account: Uint8Array, message: Uint8Array) => Uint8Array {
  const tag = enc(domain)
  return (account, message) => {
    if (!tag.every((byte, i) => message[i] === byte)) throw new Error(`core: signs only what begins with ${domain}`)
    const own = new Account(account)
    return ed25519Sign(own.identitySeed, own.identity, message)
  }
}

/** Group membership events, with their leave and invite forms. */
export const group_sign = signerOf('ZELNA/grp/1')
/** The payload of the disc contact code. */
export const zcc_sign = signerOf('ZCCT/v1')
/** Requests to begin a conversation through the name service. */
export const intro_sign = signerOf('zelna/intro/v1/req')

/** For all three signers. Never fails. */
export const group_verify = (key: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean =>
  ed25519Verify(key, signature, message)

/** Twelve groups of five digits, the same on both sides: another number means another key between the two. */
export function safety_number(account: Uint8Array, peerSign: Uint8Array): string {
  const [first, second] = ordered(new Account(account).identity, exactly(peerSign, 32, 'identity key'))
  const digits = new DataView(hkdfSha256(first, NOTHING, [LABELS.safetyNumber, second], 60).buffer)
  // Five bytes a group: their remainder favours no number by more than one in ten million.
  return Array.from({ length: 12 }, (_, i) => {
    const value = digits.getUint8(i * 5) * 2 ** 32 + digits.getUint32(i * 5 + 1)
    return String(value % 100_000).padStart(5, '0')
  }).join(' ')
}

// Key transparency: a tree of hashes as in RFC 6962, over leaves that bind a handle to a key.

export const kt_leaf_hash = (uin: bigint, key: Uint8Array, seq: bigint): Uint8Array =>
  sha256(LABELS.transparencyLeaf, u64be(uin), exactly(key, 32, 'identity key'), u64be(seq))

/** `proof`: the neighbours on the way from the leaf to the root, 32 bytes each. */
export function kt_verify_inclusion(
  uin: bigint, key: Uint8Array, seq: bigint, index: number, treeSize: number, proof: Uint8Array, root: Uint8Array,
): boolean {
  exactly(root, 32, 'root')
  if (proof.length % 32) throw new RangeError('core: the proof is no row of 32-byte hashes')
  let hash = kt_leaf_hash(uin, key, seq)
  if (index >= treeSize) return false
  let place = index
  let last = treeSize - 1
  for (let at = 0; at < proof.length; at += 32) {
    if (last === 0) return false
    const neighbour = proof.subarray(at, at + 32)
    if (place % 2 === 1 || place === last) {
      hash = sha256(LABELS.transparencyNode, neighbour, hash)
      // The last node of an uneven row moves up alone.
      while (place % 2 === 0 && place !== 0) [place, last] = [place / 2, Math.floor(last / 2)]
    } else {
      hash = sha256(LABELS.transparencyNode, hash, neighbour)
    }
    place = Math.floor(place / 2)
    last = Math.floor(last / 2)
  }
  return last === 0 && hash.every((byte, i) => root[i] === byte)
}
