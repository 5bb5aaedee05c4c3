/**
 * Prekey bundles as they are published, served, embedded in extended addresses and read by peers. The base says who an
 * account is and how a first message to it is sealed; a one-time prekey rides along when a relay has one left.
 */
import { decode, encode, fixed, list, optional, record, u32, type ValueOf } from './codec.ts'
import { statement } from './statements.ts'

/** A full pool: more is never published, so a relay need not keep more for one account. */
export const MAX_ONE_TIME_KEYS = 256

const signature = fixed(64)

const oneTimeKey = record({ id: u32, key: fixed(32) })
export type OneTimeKey = ValueOf<typeof oneTimeKey>
export const oneTimePool = list(oneTimeKey, MAX_ONE_TIME_KEYS)

const prekeyFields = {
  /** The generation of the signed prekey. */
  prekeyId: u32,
  /** X25519 */
  prekey: fixed(32),
  /** ML-KEM-768, absent for a peer without one. */
  pq: optional(record({ generation: u32, key: fixed(1184) })),
}
const prekeys = record(prekeyFields)

export const bundle = record({
  /** Ed25519: the account itself. */
  identity: fixed(32),
  /** X25519 */
  agreement: fixed(32),
  agreementSignature: signature,
  ...prekeyFields,
  prekeySignature: signature,
  oneTime: optional(oneTimeKey),
})
export type Bundle = ValueOf<typeof bundle>

export const encodeBundle = (value: Bundle): Uint8Array => encode(bundle, value)
export const decodeBundle = (from: Uint8Array): Bundle => decode(bundle, from)

/** What the identity key signs: these two make the rest of the base the account's own. */
export const agreementStatement = (of: Pick<Bundle, 'agreement'>): Uint8Array => statement('BundleAgreement', of.agreement)
export const prekeyStatement = (of: Pick<Bundle, 'prekeyId' | 'prekey' | 'pq'>): Uint8Array =>
  statement('BundlePrekeys', encode(prekeys, of))

/** The bundle without its one-time prekey: what a relay keeps and an address embeds. */
export const baseOf = (of: Bundle): Bundle => ({ ...of, oneTime: undefined })
