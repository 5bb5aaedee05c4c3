/** What others may ask of names before anything of them is there. What a press leads to stands in index.view.ts. */
export { nsDiagLine } from './diag.ts'
export { nsCapOf, nsGates, nsGatesPoke, nsRefOf, nsV2CapOf, type NameLink } from './gates.ts'
export { hasMoney, hasNames, maybeNames, namesRoom, namesRoomNow, netMoved, wipeNames } from './late.ts'
export { joinRecord, namesMoved, namesPutBack, namesState } from './now.ts'
export { keepField, namesRecord } from './record.ts'
export { plugPayer } from './ports.ts'
export type { Chain, Ground, Road } from './types.ts'
