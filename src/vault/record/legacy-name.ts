/** Names that older versions gave by themselves: the short form of an address of their time. */
import { account_key_to_address_legacy } from '../../core/index.ts'

function legacyShortOf(sign: Uint8Array): string {
  try {
    const address = account_key_to_address_legacy(sign)
    return `${address.slice(0, 12)}…${address.slice(-4)}`
  } catch {
    return ''
  }
}

/** The prefix and the last four letters prove nothing; the six in the middle are the key's. */
export function isLegacyAutoName(name: string, sign: Uint8Array): boolean {
  const found = /^zelna1([0-9a-z]{6})…[0-9a-z]{4}$/i.exec(name)
  if (!found) return false
  const typed = found[1]!.toUpperCase().replaceAll('O', '0').replace(/[IL]/g, '1')
  return typed === legacyShortOf(sign).slice(6, 12)
}
