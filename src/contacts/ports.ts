import { t } from '../base/text.ts'

/** Channels stand below: how one is followed by its address. Null, or why not. */
let follow = (_address: string): string | null => t('addr.notContact')
export function plugFollow(real: typeof follow): void {
  follow = real
}
export const followChannel = (address: string): string | null => follow(address)
