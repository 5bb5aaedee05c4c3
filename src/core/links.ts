/** Whatever a person pastes, scans or opens: reduced to one canonical address or name, or to the reason why not. */
import type { AddressKind } from './addresses.ts'
import type { CoreResult } from './objects.ts'

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export type LinkError = '' | 'bad' | 'notaddr' | 'damaged' | 'newer' | 'ext' | 'toolong' | 'latinonly'

export interface LinkInfo extends CoreResult {
  readonly ok: boolean
  readonly kind: AddressKind | 'name' | ''
  readonly canon: string
  readonly err: LinkError
  /** "bare" for a bare address or word. */
  readonly form: 'bare' | 'app' | 'web' | 'text' | ''
  readonly legacy: boolean
  readonly start: string
  readonly has_start: boolean
  readonly zone: string
  readonly label: string
  readonly sub: string
  readonly path: string
}

export function link_parse(_text: string): LinkInfo {
  return unbuilt()
}
export function name_resolve(_name: string): string {
  return unbuilt()
}
