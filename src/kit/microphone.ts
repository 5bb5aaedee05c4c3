/** Why the platform gave no microphone, for recordings and calls alike. */
export type MicReason = 'mic-none' | 'mic-busy' | 'mic'

export function micReason(refusal: unknown): MicReason {
  switch ((refusal as Partial<DOMException> | null)?.name) {
    case 'NotFoundError':
    case 'OverconstrainedError': return 'mic-none'
    // Held by another program, or switched off by the system.
    case 'NotReadableError':
    case 'AbortError': return 'mic-busy'
    default: return 'mic'
  }
}

/** `denied`: the caller's own words for a plain no. */
export function micMsgKey<Denied extends string>(reason: MicReason, denied: Denied): 'mic.none' | 'mic.busy' | Denied {
  return ({ 'mic-none': 'mic.none', 'mic-busy': 'mic.busy', mic: denied } as const)[reason]
}
