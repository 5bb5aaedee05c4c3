/** The road to the relays: what other folders may call. */
export * from './door.ts'
export { plugNet, type NetPorts, type MessagingPort, type StatusPort, type CallsPort, type FeaturesPort } from './ports.ts'
export { plugWorld, type World, type Timer } from './world.ts'
export type * from './types.ts'
