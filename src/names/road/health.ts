/**
 * What is known of each relay as an entry: when it failed, how quick it is, whether it was caught at a lie. When the device
 * itself loses its network, nobody is to blame.
 */
import { now } from '../../base/time.ts'

const WINDOW_MS = 600_000
const MOST_FAILURES = 2
const MOST_DROPS = 3
const KEPT_TIMES = 8
const OUTAGE_MS = 60_000
const AWAY_MS = 300_000
const HOSTILE_MS = 600_000
const SLOW_MS = 3000
const STALL_MS = [4000, 10_000] as const

interface Seen {
  failures: number[]
  drops: number[]
  /** Of its own answers, 0 while there was none. */
  latencyMs: number
  isUp: boolean
  ban?: { at: number; until: number; isAway: boolean }
}

export class Health {
  readonly #seen = new Map<string, Seen>()
  #outageAt = -Infinity
  #downSince: number | undefined

  failed(key: string): void {
    if (!this.isOffline) this.#note(this.#of(key).failures)
  }

  /** Its socket went though questions were open, or might have come. */
  dropped(key: string): void {
    if (!this.isOffline) this.#note(this.#of(key).drops)
  }

  /** Whoever answers again comes back. */
  answered(key: string, ms: number): void {
    const seen = this.#of(key)
    seen.latencyMs = seen.latencyMs ? Math.round(0.7 * seen.latencyMs + 0.3 * ms) : Math.max(1, Math.round(ms))
    seen.failures.shift()
  }

  /** `isAway`: it could not be reached, which a small network forgives when nobody else is left. */
  ban(key: string, isAway: boolean): void {
    if (isAway && this.isOffline) return
    this.#of(key).ban = { at: now(), until: now() + (isAway ? AWAY_MS : HOSTILE_MS), isAway }
  }
  isBanned(key: string): 'away' | 'hostile' | undefined {
    const ban = this.#seen.get(key)?.ban
    return ban && ban.until > now() ? (ban.isAway ? 'away' : 'hostile') : undefined
  }

  isSick(key: string): boolean {
    const seen = this.#seen.get(key)
    return !!seen && (recent(seen.failures) >= MOST_FAILURES || recent(seen.drops) >= MOST_DROPS)
  }

  /** Much slower than the others are. */
  isSlow(key: string, among: readonly string[]): boolean {
    const of = (one: string) => this.#seen.get(one)?.latencyMs ?? 0
    const known = among.map(of).filter(Boolean).sort((a, b) => a - b)
    const median = known[Math.floor(known.length / 2)] ?? 0
    return of(key) > SLOW_MS && median > 0 && of(key) > 3 * median
  }

  /** How long its own answer may take before it counts as silent. */
  patienceMs(key: string): number {
    const latency = this.#seen.get(key)?.latencyMs
    return latency ? Math.min(STALL_MS[1], Math.max(STALL_MS[0], 4 * latency)) : STALL_MS[1]
  }

  get isOffline(): boolean {
    return this.#downSince !== undefined || now() - this.#outageAt < OUTAGE_MS
  }

  /**
   * Told of every relay that may be an entry, and whether the page holds a line to it. When half of them or all go at once it is
   * the device: gives since when nothing that failed was anybody's fault.
   */
  watch(relays: readonly { key: string; isUp: boolean }[]): number | undefined {
    for (const key of [...this.#seen.keys()]) if (!relays.some((relay) => relay.key === key)) this.#seen.delete(key)
    const wereUp = relays.filter(({ key }) => this.#seen.get(key)?.isUp)
    const lost = wereUp.filter(({ isUp }) => !isUp)
    for (const { key, isUp } of relays) this.#of(key).isUp = isUp
    const isOut = relays.length > 0 && !relays.some(({ isUp }) => isUp)
    const isMass = lost.length > 0 && wereUp.length >= 2 && lost.length * 2 >= wereUp.length
    if (isMass) this.#outageAt = now()
    else for (const { key } of lost) this.#note(this.#of(key).drops)

    const began = isMass || (isOut && wereUp.length > 0)
    const isBack = !isOut && this.#downSince !== undefined
    const since = began ? now() : this.#downSince
    this.#downSince = isOut ? since ?? now() : undefined
    if (!began && !isBack) return undefined
    const from = since! - OUTAGE_MS
    for (const seen of this.#seen.values()) {
      if (seen.ban?.isAway && seen.ban.at >= from) delete seen.ban
      seen.failures = seen.failures.filter((at) => at < from)
    }
    return from
  }

  #of(key: string): Seen {
    let seen = this.#seen.get(key)
    if (!seen) this.#seen.set(key, seen = { failures: [], drops: [], latencyMs: 0, isUp: false })
    return seen
  }

  #note(times: number[]): void {
    times.push(now())
    if (times.length > KEPT_TIMES) times.shift()
  }
}

const recent = (times: readonly number[]): number => times.filter((at) => now() - at < WINDOW_MS).length
