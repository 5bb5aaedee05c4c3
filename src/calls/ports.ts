/** What a call needs of the page: its sound, and who shows that it rings. `src/app` plugs the real ones in. */
import type { CallKeys } from '../core/index.ts'
import type { CallRecord } from './record.ts'

export interface CallPorts {
  /** This platform can record, encode and play. */
  supported(): boolean
  /** Verifies and loads the code of calls, so that none is answered which then cannot be heard. */
  preflight(): Promise<void>
  /** Inside the press: later a platform may let nothing sound. */
  prime(): void
  dropPrimed(): void
  /** Starts sound with the first keys. What fails ends the call. */
  startCrypto(call: CallRecord, keys: CallKeys): void
  /** Sealed sound from the other side. */
  heard(call: CallRecord, seq: number, frame: Uint8Array): void
  wake(call: CallRecord): void
  mute(call: CallRecord): void
  /** Ends the sound. With `bye` the other side is told in a frame like any other; settles when that has left. */
  stop(call: CallRecord, bye: boolean): Promise<void>
  ring(kind: 'in' | 'out' | 'lost' | null): void
}

const nothing = (): void => {}

export const ports: CallPorts = {
  supported: () => false,
  preflight: async () => {},
  prime: nothing,
  dropPrimed: nothing,
  startCrypto: nothing,
  heard: nothing,
  wake: nothing,
  mute: nothing,
  stop: async () => {},
  ring: nothing,
}
/** What a script has this side do badly, so that the other is seen to cope. All of it rests where no program drives the browser. */
export const faults = {
  /** So many of the best relays of the next calls are out of reach. */
  blocked: 0,
  /** No relays are named, or no bridge between them; or the one that is named leads nowhere. */
  namesNone: false, lacksBridge: false, breaksBridge: false,
  /** Speaks as versions did that had no mark of how they encode. */
  isOld: false,
  /** Each offer that comes was made so much earlier. */
  olderMs: 0,
}

export function plugCalls(real: Partial<CallPorts>): void {
  Object.assign(ports, real)
}
