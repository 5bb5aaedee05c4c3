/**
 * The crypto core's compiled code travels as text inside its package. A build takes it out into a file of its own: the
 * page compiles it while it arrives, from bytes under a digest, and hands the compiled module to its workers, so neither
 * the page nor a worker carries or parses it a second time.
 */
import type { Plugin } from 'vite'

const EMBEDDED = /"(AGFzbQ[A-Za-z0-9+/]+=*)"/

export function coreImage(): Plugin {
  return {
    name: 'zelna-core-image',
    apply: 'build',
    transform(code, id) {
      if (!id.endsWith('/libsodium-sumo.mjs')) return undefined
      const text = EMBEDDED.exec(code)?.[1]
      if (!text) this.error('libsodium-sumo no longer carries its code as this build expects: look at scripts/core-image.ts')
      this.emitFile({ type: 'asset', name: 'zelna_wasm_bg.wasm', source: Buffer.from(text, 'base64') })
      return { code: code.replace(EMBEDDED, '""'), map: null }
    },
  }
}
