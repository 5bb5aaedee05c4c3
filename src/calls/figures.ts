/** The running call, for the diagnosis. */
import { activeCall } from './record.ts'
import { mediaOf } from './sound.ts'

type Sound = Awaited<ReturnType<NonNullable<ReturnType<typeof mediaOf>>['figures']>>
/** The thread of the sound answers after the line is painted: what stands there is its answer to the look before. */
let last: Sound | undefined

/** Nothing without a call. */
export function callFigures() {
  const call = activeCall
  if (!call) last = undefined
  void mediaOf(call)?.figures().then((sound) => (last = sound))
  return call && { state: call.state, isThere: call.peerPresent, frames: call._rx, sound: last }
}
