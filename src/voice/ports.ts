/** What voice notes need of what stands further down. `src/app` plugs it in. */
export interface VoicePorts {
  /** A call rings or runs: a recording does not send itself, and no button outside of the page starts a sound. */
  inCall(): boolean
}

export const ports: VoicePorts = { inCall: () => false }
export function plugVoice(real: Partial<VoicePorts>): void {
  Object.assign(ports, real)
}
export const inCall = (): boolean => ports.inCall()
