/** What a name service will ask of the client. There is none yet, so nobody comes in here. */
export { NS_INTRO_MAX, nsCapOf, nsGates, nsGatesPoke, nsRefOf, nsV2CapOf, type NameLink } from './gates.ts'
export { nsIdb } from './store.ts'
export { namesMoved, namesState } from './now.ts'
