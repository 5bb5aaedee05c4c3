/** The one place where a relay's socket comes from. */
import { messageOf } from '../base/errors.ts'
import { shellEngine } from './shell.ts'
import type { RelayAddress, RelaySocket } from './types.ts'
import { world } from './world.ts'

/** Throws when this platform can not serve the relay. `ident` "eph" asks a shell for a socket apart from the main identity. */
export function openRelaySocket(relay: RelayAddress, options: { ident?: 'eph' } = {}): RelaySocket {
  const engine = shellEngine()
  if (engine) return engine.openSocket(relay, options.ident === 'eph')
  return pageSocket(relay)
}

/** A socket of the page's own. */
export function pageSocket(relay: RelayAddress): RelaySocket {
  if (relay.native) throw new Error('native transport unavailable')
  try {
    return world.webSocket(relay.dial || relay.url)
  } catch (error) {
    // Engines quote the address in their words; its token must not get into a diagnosis.
    throw new Error(messageOf(error).replace(/tok=[0-9a-f]*/gi, 'tok=…'))
  }
}
