/**
 * The visitor's side of a web link. Its address is put aside before anything else happens on the page, and waits in this
 * tab alone until an account is there. Only then is it read, and nobody is added without being asked for.
 */
import { tabStore } from '../base/device.ts'
import { linkParse, type ParsedLink } from '../store/index.ts'
import { WL_PATH } from './weblinks.ts'

const PARKED = 'zelna_webadd'
const DAMAGED = 'zelna_webadd_bad'
const SHAPE = /^[0-9A-Za-z~#?=_.%-]{1,400}$/

/** True: the page was opened by such a link, and its address must leave the address bar. */
export function parkWebAdd(path: string, fragment: string): boolean {
  if (path !== WL_PATH && path !== `${WL_PATH}/`) return false
  if (SHAPE.test(fragment)) tabStore.set(PARKED, fragment)
  else if (fragment) tabStore.set(DAMAGED, '1')
  return true
}

/** Any origin will do: the parser looks at the path and what follows it. */
export const webAddParse = (fragment: string): ParsedLink | null => linkParse(`https://x${WL_PATH}#${fragment}`)

/** The address that waits; "" for none, for a name, and for anything unreadable. */
export function webAddPending(): string {
  const link = webAddParse(tabStore.get(PARKED) ?? '')
  return link?.ok && link.kind !== 'name' ? link.canon : ''
}

/** What waited, once: it is gone before it is acted upon. `damaged`: there was something, but no address. */
export function takeWebAdd(): { fragment: string; damaged: boolean } {
  const fragment = tabStore.get(PARKED) ?? ''
  const damaged = tabStore.get(DAMAGED) === '1'
  tabStore.remove(PARKED)
  tabStore.remove(DAMAGED)
  return { fragment, damaged }
}
