/** Pasted, scanned or opened text as an address or a name, and the one sentence for what is neither. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { addr_canon, addr_canon_contact, link_parse, type LinkInfo } from '../core/index.ts'
import { ports } from './ports.ts'

const orNothing = (read: () => string): string => {
  try {
    return read()
  } catch {
    return ''
  }
}
/** The canonical form of any address; "" for anything else. */
export const canon = (text: string): string => orNothing(() => addr_canon(text.trim()))
/** The plain contact address, without an embedded key bundle; "" for anything else. */
export const canonContact = (text: string): string => orNothing(() => addr_canon_contact(text.trim()))

/** What the core found, copied out of its result. */
export type ParsedLink = Pick<
  LinkInfo, 'ok' | 'err' | 'form' | 'kind' | 'canon' | 'legacy' | 'start' | 'has_start' | 'zone' | 'label' | 'sub' | 'path'
>

/** Null only while the core isn't up. */
export function linkParse(text: string | undefined): ParsedLink | null {
  try {
    const found = link_parse(text ?? '')
    const { ok, err, form, kind, legacy, start, has_start, zone, label, sub, path } = found
    const parsed = { ok, err, form, kind, canon: found.canon, legacy, start, has_start, zone, label, sub, path }
    found.free()
    return parsed
  } catch {
    return null
  }
}

/** The parsed link when it is a usable address, not a name. */
export function linkAddr(text: string | undefined): ParsedLink | null {
  const link = linkParse(text)
  return link?.ok && link.kind !== 'name' ? link : null
}

const LINK_ERRORS: Record<string, string> = { damaged: 'addr.damaged', newer: 'addr.newer', latinonly: 'name.latinOnly' }

/** Why a link can't be used as an address; null for one that can. */
export function addrErrText(link: ParsedLink | null): string | null {
  if (link?.ok) return link.kind === 'name' ? t('name.unavailable', { name: link.canon }) : null
  return t(LINK_ERRORS[link?.err ?? ''] ?? 'addr.invalid')
}

/** Whether names lead to people here. */
export const opensNames = (): boolean => !!ports.openName

export async function openNameRef(link: ParsedLink): Promise<void> {
  if (!ports.openName) return toast(t('name.unavailable', { name: link.canon }))
  // The sheet it opens says what went wrong.
  await ports.openName(link.canon + link.path).catch(() => {})
}
