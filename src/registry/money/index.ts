/** Money: notes, the circuit that moves them, and what proves it. A door of its own, since it comes with the wallet. */
export { amountText, readAmount } from './amounts.ts'
export { circuit, inputsOf } from './circuit.ts'
export type { Made, Public, Spent } from './circuit.ts'
export { grouped, isSameCode } from '../codes.ts'
export { checkDigits, codeKind, readCode, writeCode } from './codes.ts'
export type { CodeKind, CodeOf } from './codes.ts'
export { address, bytesOf, commitment, isNumber, node, nullifier, numberOf, ORDER, owner, placeOf } from './field.ts'
export { DEPTH, grow, isZero, NO_EDGE, noteHash, plainHash, rootOf, rootWithin, sealedLeaf } from './log.ts'
export type { Edge, Hash } from './log.ts'
export {
  derive, isMarked, markOf, MEMO_SIZE, noteOf, nullifierOf, openNote, payTo, publicAddress, publicNote, purse, readPublic, SEALED_SIZE,
} from './notes.ts'
export type { Note, Output, Payee, Purse } from './notes.ts'
export { contextOf, isInForm, proofHash, publicNumbers } from './payments.ts'
export type { Payment } from './payments.ts'
export { payRequest } from './request.ts'
export type { PayRequest } from './request.ts'
