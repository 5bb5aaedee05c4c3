/** Bringing the core up, and what it says about itself. */
import { startBinding, started, workingMemory } from './binding.ts'

export interface CoreExports {
  /** The working memory, for the diagnostics: read its size, never its bytes. */
  readonly memory: { readonly buffer: ArrayBufferLike }
}

let starting: Promise<CoreExports> | undefined

/**
 * Everything else in the core is synchronous and fails until this has completed. Each thread starts its own instance.
 * `image` is the core's code, verified and compiled by the caller; without it the core compiles the copy it carries.
 * A failed start may be tried again.
 */
export function coreInit(image?: WebAssembly.Module): Promise<CoreExports> {
  starting ??= startBinding(image).then(
    () => ({ memory: workingMemory() }),
    (error: unknown) => {
      starting = undefined
      throw error
    },
  )
  return starting
}

export function protocol_version(): number {
  started()
  return 1
}
