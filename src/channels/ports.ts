/** What the person sees and hears of channels. `src/app` plugs the screens in; without them a client is merely silent. */
import type { ChannelRecord } from '../state/types.ts'

export interface ChannelScreens {
  /** This channel is the pane that the person looks at. */
  onScreen(c: ChannelRecord): boolean
}

export const screens: ChannelScreens = { onScreen: () => false }
export function plugChannels(real: Partial<ChannelScreens>): void {
  Object.assign(screens, real)
}
