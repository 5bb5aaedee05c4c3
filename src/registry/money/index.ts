/** Money: notes, the circuit that moves them, and what proves it. A door of its own, since it comes with the wallet. */
export { circuit } from './circuit.ts'
export type { Made, Public, Spent } from './circuit.ts'
export { address, bytesOf, commitment, isNumber, node, nullifier, numberOf, ORDER, owner } from './field.ts'
export { payRequest } from './request.ts'
export type { PayRequest } from './request.ts'
