/** In place of `src/messaging/index.ts`: what a group seals for a member leaves at once, as it is, and a session always stands. */
import type { sealBatch as seal } from '../../../src/messaging/index.ts'
import type { PeerKey } from '../../../src/state/types.ts'

export * from '../../../src/messaging/index.ts'

export const road = { lay(_to: PeerKey, _frame: Uint8Array): void {} }

export const established = (): boolean => true
export const hasFirstAnswers = (): boolean => true
export const wirePlain = (frame: Uint8Array): Uint8Array => frame
export async function sendControl(to: PeerKey, frame: Uint8Array): Promise<boolean> {
  road.lay(to, frame)
  return true
}
export const sealBatch: typeof seal = async (_, peers, sealFor) => {
  for (const to of peers) {
    sealFor(to, (frame) => {
      road.lay(to, frame)
      return true
    })
  }
  return { saved: true, busy: [] }
}
