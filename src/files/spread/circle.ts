/**
 * The few relays that share one blob: none serves the whole of it, and another attempt asks the same ones, so that no more of
 * them learn who wants it.
 */
import { isParked, isYggGroupRelay, netTransport, orderedRelays, relays, shuffled, transportMode, type RelayEntry } from '../../net/index.ts'

const PTX_RELAYS = 3
/** A change of networks cuts all connections at once. Whoever is back first must not get all the rest. */
const PTX_GRACE_MS = 2500
const PTX_PIN_MAX = 256

type Test = (relay: RelayEntry) => boolean

export const ptxReady: Test = (relay) => relay.anonCh.ready()

/** Some at random, of the group that comes first. The other one helps only where nobody of the first is among those who `have`. */
function ptxStripe(ok: Test = ptxReady, most = PTX_RELAYS, have: readonly RelayEntry[] = []): RelayEntry[] {
  const mode = transportMode()
  const isPrimary: Test = (relay) => mode === 'all' || isYggGroupRelay(relay) === (mode === 'ygg')
  const fit = relays.filter(ok)
  const first = fit.filter(isPrimary)
  const mayBorrow = !have.some(isPrimary) && netTransport() !== 'ygg-only'
  return shuffled(first.length || !mayBorrow ? first : fit).slice(0, Math.max(0, most))
}

/** By address: a connection may be replaced in between. The one that was used last stands last. */
export const pins = new Map<string, { home: string[]; substitutes: string[] }>()
const byAddress = (urls: readonly string[] = []): RelayEntry[] =>
  urls.flatMap((url) => relays.find((relay) => relay.url === url) ?? []).slice(0, PTX_RELAYS)

export class Circle {
  private readonly home: RelayEntry[]
  private readonly substitutes: RelayEntry[]
  private darkSince = 0

  constructor(private readonly name: string) {
    const pin = pins.get(name)
    this.home = pin ? byAddress(pin.home) : ptxStripe()
    this.substitutes = byAddress(pin?.substitutes)
    this.pin()
  }

  private pin(): void {
    pins.delete(this.name)
    pins.set(this.name, { home: this.home.map(({ url }) => url), substitutes: this.substitutes.map(({ url }) => url) })
    if (pins.size > PTX_PIN_MAX) pins.delete(pins.keys().next().value!)
  }

  unpin(): void {
    pins.delete(this.name)
  }

  private fill(some: RelayEntry[], ok: Test): void {
    const more = ptxStripe((relay) => ok(relay) && !this.home.includes(relay) && !this.substitutes.includes(relay), PTX_RELAYS - some.length, some)
    if (!more.length) return
    some.push(...more)
    this.pin()
  }

  /** Who is asked for the next pieces. Undefined: its relays are about to be back. `isWeak`: asked only when nobody else is there. */
  now(t: number, isUsable: Test, isWeak: Test, isBanned: Test): RelayEntry[] | undefined {
    const ok: Test = (relay) => isUsable(relay) && !isWeak(relay)
    this.fill(this.home, ok)
    const home = this.home.filter(ok)
    if (home.length) {
      this.darkSince = 0
      return home
    }
    this.darkSince ||= t
    const mayReturn: Test = (relay) => !ptxReady(relay) && !isWeak(relay) && !isBanned(relay) && !isParked(relay)
    if (!this.substitutes.some(ok) && t - this.darkSince < PTX_GRACE_MS && this.home.some(mayReturn)) return undefined
    this.fill(this.substitutes, ok)
    const others = this.substitutes.filter(ok)
    return others.length ? others : orderedRelays().filter(isUsable)
  }
}
