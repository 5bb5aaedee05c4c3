/**
 * What the road takes from outside the program: time, chance, sockets and what the device says of its network. The real
 * ones stand as defaults and are looked up at each call, so a test may replace the globals or hand in its own.
 */
import { now } from '../base/time.ts'
import type { RelaySocket } from './types.ts'

export type Timer = unknown

export interface World {
  now(): number
  /** Never steps back: measures round trips and spaces uploads. */
  monotonic(): number
  after(ms: number, run: () => void): Timer
  cancel(timer: Timer): void
  /** At least 0 and below 1, unguessable: it draws relays and spreads requests, and nobody may foresee either. */
  random(): number
  webSocket(address: string): RelaySocket
  /** A plain request that tells nothing about this page; null for anything but success. */
  fetchText(url: string): Promise<string | null>
  /** The page is hidden, or a desktop shell hid its window to the tray. */
  hidden(): boolean
  /** What the device says: false is certain, true is not. */
  online(): boolean
  /** What the platform says of the line: "cellular", "wifi"… and "4g", "3g"…; empty where it says nothing. */
  connection(): { type: string; effectiveType: string }
  userAgent(): string
  /** Where the page was loaded from; empty texts in Node. */
  page(): { https: boolean; host: string }
  /** A flag of the build configuration, as text. */
  config(name: string): string
}

interface PageGlobals {
  document?: { hidden: boolean }
  location?: { protocol: string; hostname: string }
  navigator?: { userAgent?: string; onLine?: boolean; connection?: { type?: string; effectiveType?: string } }
  WebSocket?: new (address: string) => RelaySocket & { binaryType: string }
  __zelnaHidden?: boolean
}
const page = globalThis as unknown as PageGlobals & Record<string, unknown>

export const world: World = {
  now,
  monotonic: () => performance.now(),
  after: (ms, run) => setTimeout(run, ms),
  cancel: (timer) => clearTimeout(timer as ReturnType<typeof setTimeout> | undefined),
  random: () => crypto.getRandomValues(new Uint32Array(1))[0]! / 2 ** 32,
  webSocket(address) {
    if (!page.WebSocket) throw new Error('no WebSocket here')
    const socket = new page.WebSocket(address)
    socket.binaryType = 'arraybuffer'
    return socket
  },
  async fetchText(url) {
    try {
      const answer = await fetch(url, { cache: 'no-store', redirect: 'error', referrerPolicy: 'no-referrer' })
      return answer.ok ? await answer.text() : null
    } catch {
      return null
    }
  },
  hidden: () => !!page.document?.hidden || !!page.__zelnaHidden,
  online: () => page.navigator?.onLine !== false,
  connection: () => ({
    type: page.navigator?.connection?.type ?? '',
    effectiveType: page.navigator?.connection?.effectiveType ?? '',
  }),
  userAgent: () => page.navigator?.userAgent ?? '',
  page: () => ({ https: page.location?.protocol === 'https:', host: page.location?.hostname ?? '' }),
  config: (name) => (typeof page[name] === 'string' ? (page[name] as string) : ''),
}

/** For tests and simulations. Returns the way back. */
export function plugWorld(part: Partial<World>): () => void {
  const before = { ...world }
  Object.assign(world, part)
  return () => void Object.assign(world, before)
}

/** Milliseconds since `at`. A moment that lies ahead was noted before the clock was set back: it counts as long ago. */
export function elapsed(at: number): number {
  const ms = world.now() - at
  return ms < 0 ? Infinity : ms
}

/** A whole number from 0 up to, not including, `span`. */
export function below(span: number): number {
  return Math.floor(world.random() * span)
}

/** Every order equally likely. */
export function shuffled<T>(list: readonly T[]): T[] {
  const out = [...list]
  for (let i = out.length - 1; i > 0; i--) {
    const j = below(i + 1)
    ;[out[i], out[j]] = [out[j]!, out[i]!]
  }
  return out
}

export function rest(ms: number): Promise<void> {
  return new Promise((resolve) => void world.after(ms, resolve))
}

/** Settles with the work or after `ms`, whichever comes first, and leaves no timer behind. Never rejects. */
export function within(work: Promise<unknown>, ms: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = world.after(ms, resolve)
    const done = () => {
      world.cancel(timer)
      resolve()
    }
    work.then(done, done)
  })
}
