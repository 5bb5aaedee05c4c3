/** The window in which a shell opens small sites, by itself and over relays. A browser has none. */
import { shell, shellOffers } from '../../base/shell.ts'

const OPEN = ['ZelnaSite.open', 'site_open'] as const
const SIGNING = 'site_login'
const SIGNING_VERSION = 1

export const hasSiteWindow = (): boolean => OPEN.some(shellOffers)
export const openWindow = (args: object): Promise<unknown> => shell()!.call(OPEN.find(shellOffers)!, args)

/** `panel`: people see there whether they sign in by themselves, and can end it. */
export interface Signing {
  panel: boolean
}
/** Nothing where the window signs nobody in. */
export async function signing(): Promise<Signing | undefined> {
  if (!shellOffers(SIGNING)) return undefined
  const told = await shell()!.call(SIGNING).catch(() => undefined) as { v?: unknown; panel?: unknown } | undefined
  return told?.v === SIGNING_VERSION ? { panel: told.panel === true } : undefined
}

/** What somebody did in the window. */
export interface WindowNews {
  act: 'tick' | 'remember' | 'link' | 'typed'
  host: string
  on?: boolean
  target?: string
}
/** Until what it returns is called. */
export function onWindowNews(heard: (news: WindowNews) => void): () => void {
  const listen = (event: Event): void => {
    const detail = (event as CustomEvent<Partial<WindowNews> | undefined>).detail
    if (typeof detail?.host === 'string') heard(detail as WindowNews)
  }
  addEventListener('zelna-site', listen)
  return () => removeEventListener('zelna-site', listen)
}
