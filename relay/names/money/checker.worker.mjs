/** Checks proofs of payments on a thread that can be ended: a bad one may hang the library. Plain, since a thread starts without our loader. */
import { createRequire } from 'node:module'
import { parentPort, workerData } from 'node:worker_threads'

// What the library, made for pages, looks for.
globalThis.self = globalThis
globalThis.navigator ??= { userAgent: '', hardwareConcurrency: 1 }
globalThis.require = createRequire(import.meta.url)

const { Experimental, initializeBindings } = await import(workerData.library)
await initializeBindings()
const key = Experimental.KimchiVerificationKey.fromString(workerData.key)

parentPort.on('message', async ({ id, proof, input }) => {
  const read = Experimental.KimchiProof.fromJSON({ proof: Buffer.from(proof).toString('base64'), publicInputFields: input })
  parentPort.postMessage({ id, holds: await read.verify(key) })
})
parentPort.postMessage({ ready: true })
