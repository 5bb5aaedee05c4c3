/** The relay's door: everything that starts or speaks to a relay from outside this folder goes through here. */

export { follow } from './follow.ts'
export { introduce } from './introduce.ts'
export { startRelay } from './relay.ts'
export type { Relay, RelayOptions } from './relay.ts'
export type { RelaySocket } from './direct.ts'
export type { Limits } from './config.ts'
