import { sriWorkerUrl } from '../../base/verified.ts'
import { Prover } from './prover.ts'
import prover from './prover.worker.ts?proving'

/** From verified bytes, like every thread. */
export const realProver = (): Prover => new Prover(async () => new Worker(await sriWorkerUrl(prover), { type: 'module', name: 'zelna-zk' }))
