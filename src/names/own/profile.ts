/** What a username says of its owner. */
import { classOf, sealRecord, T0, type Payload, type RequestCap } from '../../registry/index.ts'
import { asWriter } from './keys.ts'
import { capOf, epochOf } from './queue.ts'
import { blindOf, type KeptName } from './record.ts'

/** The device's own place in the certificate. */
export const LANE_PLACE = 0

const MODE = { accept: 0, ignore: 1, addr: 2 } as const

/** `address`: the own one, as text. A profile that has none to show lets nobody in. */
function payloadOf({ about, reach, zone }: KeptName, address: string, intro?: unknown): Payload {
  // What stands under a domain its servers say.
  if (zone !== 'nick') return { display: '' }
  const isShown = reach === 'addr' && !!address
  const mode = reach === 'addr' && !isShown ? MODE.ignore : MODE[reach]
  return { display: '', profile: { about, mode, ...(isShown ? { addr: address } : {}), ...(mode === MODE.accept && intro ? { intro } : {}) } }
}

/** `at`: Unix seconds, from which on it may be shown. */
export function sealProfile(master: Uint8Array, name: KeptName, serial: number, at: number, address: string): Uint8Array {
  const payload = payloadOf(name, address, capOf(master, name))
  const { index, recordKey, tier } = blindOf(name)
  return asWriter(master, name, (writer) => sealRecord(
    { index, class: classOf(tier), serial, lane: LANE_PLACE, revision: name.revision, slot: at - T0 }, recordKey, payload, writer))
}

/** What a name says already. Its queue goes on: another would lose what is on its way. */
export function recall(name: KeptName, master: Uint8Array, revision: number, payload: Payload | undefined): void {
  name.revision = revision
  const { about, mode, intro } = payload?.profile ?? {}
  if (typeof about === 'string') name.about = about
  name.reach = mode === MODE.addr ? 'addr' : mode === MODE.ignore ? 'ignore' : 'accept'
  const epoch = epochOf(master, name, intro)
  if (epoch !== undefined) name.queue = { epoch, until: (intro as RequestCap).not_after + T0 }
}
