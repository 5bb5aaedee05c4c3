/** Which of the controls that could bend the light do so. */
import { config } from './config.ts'

interface Holder {
  readonly prio: number
}

/** True: there is room. A holder: it has to go. False: none of both. */
export function claimSlot<H extends Holder>(holders: readonly H[], prio: number): boolean | H {
  if (holders.length < config.maxRefr) return true
  let least: H | undefined
  for (const holder of holders) if (holder.prio < prio && (!least || holder.prio < least.prio)) least = holder
  return prio >= config.preemptMin && least ? least : false
}
