export { NS_INTRO_MAX, nsCapOf, nsGates, nsGatesPoke, nsRefOf, nsV2CapOf, type NameLink } from './gates.ts'
export { nsIdb } from './store.ts'
