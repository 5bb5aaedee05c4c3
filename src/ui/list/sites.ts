/** Small sites among the apps. Whoever knows of some tells them here; a broken source shows none. */
import { messageOf } from '../../base/errors.ts'
import { markDirty } from '../../base/screens.ts'

export interface AppSite {
  /** By which it is opened. */
  ref: unknown
  name: string
  host?: string
  iconColor?: string
  /** Milliseconds of the last visit. */
  lastAt?: number
}
export interface SiteSource {
  list(): readonly AppSite[]
  open(ref: unknown): unknown
}

let source: SiteSource | undefined

export function setAppSites(given: SiteSource | null | undefined): void {
  source = typeof given?.list === 'function' ? given : undefined
  markDirty('contacts')
}

export function appSites(query = ''): readonly AppSite[] {
  let sites: unknown
  try {
    sites = source?.list()
  } catch (error) {
    console.info('Zelna: no sites among the apps:', messageOf(error))
  }
  if (!Array.isArray(sites)) return []
  return (sites as (Partial<AppSite> | null)[]).filter((site): site is AppSite =>
    site?.ref !== undefined && site.ref !== null && typeof site.name === 'string' && site.name !== ''
    && [site.name, site.host].some((text) => typeof text === 'string' && text.toLowerCase().includes(query)))
}

/** Whatever goes wrong, the site's own window says. */
export async function openAppSite(ref: unknown): Promise<void> {
  try {
    await source?.open(ref)
  } catch {
    // Said there.
  }
}

/** A colour and nothing else: it goes into a style. */
export const siteColor = (color: unknown): string | undefined =>
  typeof color === 'string' && /^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/i.test(color) ? color : undefined
