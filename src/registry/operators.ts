/** Codes that a site's server prints, for the owner of a domain to paste: by whose key it wants to write, or to renew the name. */
import { gConcat } from '../base/bytes.ts'
import { readText, writeText } from './codes.ts'
import { NET } from './hashes.ts'
import { Refusal } from './refusal.ts'

/** `op` writes what stands under the name, `renew` keeps the name alive while its owner is away. */
export type ServerRole = 'op' | 'renew'
export interface ServerCode {
  role: ServerRole
  /** By which the registry knows its key. */
  keyHash: Uint8Array
}

const KIND = 'ZO1R'
const ROLES: readonly ServerRole[] = ['op', 'renew']
const SIZE = 2 + 32

export const writeServerCode = ({ role, keyHash }: ServerCode): string =>
  writeText(KIND, gConcat(Uint8Array.of(NET, ROLES.indexOf(role)), keyHash))

/** Raises for what is no such code of this network. */
export function readServerCode(typed: string): ServerCode {
  const { payload } = readText(typed, (kind) => (kind === KIND ? SIZE : undefined))
  const role = ROLES[payload[1]!]
  if (payload[0] !== NET) throw new Refusal('code', 'Net')
  if (!role) throw new Refusal('code', 'Kind')
  return { role, keyHash: payload.slice(2) }
}
