/** Proves payments in this process, as a browser's thread does. */
import { createRequire } from 'node:module'
import { circuit, inputsOf, type PayRequest } from '../../../src/registry/money/index.ts'
import { libraryFile } from './library.ts'

/**
 * Types come from the package, while the code that runs is the edited file.
 */
type Library = typeof import('o1js')

/**
 * The globals must stand before the import, as the library looks for them while it loads; the
 * bindings must be ready before anything is compiled.
 */
export async function loadLibrary(): Promise<Library> {
  Object.assign(globalThis, { self: globalThis, require: createRequire(import.meta.url) })
  globalThis.navigator ??= { userAgent: '', hardwareConcurrency: 1 } as Navigator
  const library = (await import(/* @vite-ignore */ libraryFile())) as Library
  await library.initializeBindings()
  return library
}

/**
 * Compiling comes first: it yields the key and readies the circuit for every later `prove`.
 */
export async function startProver(): Promise<{ key: string; prove(request: PayRequest): Promise<Uint8Array> }> {
  const library = await loadLibrary()
  const payment = circuit(library).payment()
  const { verificationKey } = await payment.compile()
  return {
    key: verificationKey.toString(),
    // Turns the library's base64 into raw bytes, which the checking thread turns back.
    prove: async (request) => new Uint8Array(Buffer.from((await payment.prove(...inputsOf(library, request))).toJSON().proof, 'base64')),
  }
}
