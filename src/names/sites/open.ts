/** Opens the small site of a domain. The window fetches it over relays by itself; here it gets what it needs for that, and nothing more. */
import { intlLang, t } from '../../base/text.ts'
import { ownRelays, relayUp } from '../../net/index.ts'
import { mapKey, siteTicket, tierOf, zoneNumber, type Blind } from '../../registry/index.ts'
import { hex, HEX32 } from '../../base/bytes.ts'
import { linkParse } from '../../store/index.ts'
import { ROLE } from '../../wire/names/index.ts'
import type { Registry } from '../chain/index.ts'
import { pins } from '../found/pins.ts'
import type { Found } from '../found/resolve.ts'
import { nsRefOf } from '../gates.ts'
import type { Done } from '../types.ts'
import { Logins } from './login.ts'
import { hasSiteWindow, onWindowNews, openWindow, signing, type WindowNews } from './window.ts'

/** What the window says by itself, in the words of this page. */
const WORDS = [
  'site.unavailable', 'site.cause.offline', 'site.cause.noExit', 'site.cause.noAnswer', 'site.cause.refused', 'site.reload', 'site.back', 'site.close',
  'site.notZelna', 'site.address', 'site.about', 'site.tick', 'site.tickHint', 'site.tickWarn', 'site.remember', 'site.forget',
] as const

type Network = Pick<Registry, 'road' | 'places' | 'known'>

export class Sites {
  readonly #registry: Network
  readonly #found: Found
  readonly #blind: (name: string) => Promise<Blind>
  readonly #logins = new Logins()
  readonly #follow: (news: WindowNews) => void
  #unlisten: (() => void) | undefined

  /** `follow`: a link inside a site, or an address that was typed there. */
  constructor(registry: Network, found: Found, blind: (name: string) => Promise<Blind>, follow: (news: WindowNews) => void) {
    this.#registry = registry
    this.#found = found
    this.#blind = blind
    this.#follow = follow
  }

  canSignIn = async (): Promise<boolean> => !!(await signing()) && this.#logins.canSignIn()

  /** `login`: consent that was just given, the saved one, or none. False where there is no window, or for what is no domain. */
  async open(written: string, path: string, login: boolean | 'saved'): Promise<boolean | Extract<Done, { err: string }>> {
    const link = linkParse(written)
    if (!hasSiteWindow() || !link?.ok || link.kind !== 'name' || link.zone === 'nick') return false
    const { zone, label, sub } = link
    const name = nsRefOf({ zone, label })
    const signs = await signing()
    if (signs) this.#unlisten ??= onWindowNews((news) => this.#heard(news))
    // Which registration it is only a fresh answer says.
    const { kind, site, line, meta } = await this.#found.resolve(name, { fresh: !!signs })
    if (!site) return { err: kind === 'offline' ? 'offline' : 'noSite' }
    if (!this.#hasExit(site.exits)) return { err: 'noExit' }
    try {
      const entry = await this.#registry.road.door()
      const avoid = ownRelays().filter((relay) => relayUp(relay) && relay.key !== entry.key).map(({ key }) => key.toLowerCase())
      if (!avoid.length) return { err: 'relays' }
      const pin = pins()[name]
      const owner = pin?.op2 ?? pin?.op ?? ''
      if (!HEX32.test(owner)) return { err: 'noSite' }
      const { index } = await this.#blind(name)
      const words = WORDS.map((key): [string, string] => [key, t(key, { host: link.canon })])
      const ticket = siteTicket({
        zone: zoneNumber(zone), label, sub, map_key: hex(mapKey(index, tierOf(label))), display: meta.display || name, path, ...site, exits: [],
        entry_pin: `${entry.url}#${entry.key}`, strings: words, remember: !!pin?.bm,
      })
      await openWindow({
        ticket, host: link.canon, avoid, owner, ...this.#registry.known(),
        ...(signs && {
          target: path.startsWith('/') ? path : '/', remember: !!pin?.bm, lang: intlLang(), words: Object.fromEntries(words),
          login: this.#logins.signIn(link.canon, name, line, login, signs),
        }),
      })
      return true
    } catch (error) {
      return { err: (error as { code?: string }).code ?? 'generic' }
    }
  }

  /** The window draws one by itself: without any it would open for nothing. */
  #hasExit(wrapped: readonly string[]): boolean {
    return this.#registry.places.some(({ id, roles }) => (roles & ROLE.exit) !== 0 && wrapped.includes(id.slice(0, 16)))
  }

  #heard(news: WindowNews): void {
    const { act, host, on = false } = news
    if (linkParse(host)?.kind !== 'name') return
    if (act === 'tick') this.#logins.tick(host, on)
    else if (act === 'remember') this.#logins.remember(host, on)
    else this.#follow(news)
  }

  end(): void {
    this.#unlisten?.()
    this.#unlisten = undefined
    this.#logins.end()
  }
}
