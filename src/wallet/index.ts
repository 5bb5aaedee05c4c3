/** Money that nobody can trace. */
export { realProver } from './prover/start.ts'
export { ProofError } from './prover/prover.ts'
export type { Progress, Prover } from './prover/prover.ts'
