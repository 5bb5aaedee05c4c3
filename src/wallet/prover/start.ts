import { sriWorkerUrl } from '../../base/verified.ts'
import { besideShell, type Proving } from './native.ts'
import { Prover } from './prover.ts'
import prover from './prover.worker.ts?proving'

/** The shell's own where it has one, and a thread from verified bytes. */
export const realProver = (): Proving => besideShell(new Prover(async () => new Worker(await sriWorkerUrl(prover), { type: 'module', name: 'zelna-zk' })))
