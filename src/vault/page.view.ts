import { _wasmMod, sriWorkerUrl } from '../base/verified.ts'
import derivationWorker from '../core/derivation.worker.ts?worker&url'
import { mobileAgent } from './keys/mobile.ts'
import type { WorkerSource } from './keys/worker.ts'
import type { Surroundings } from './surroundings.ts'

/** The browser's own page, for `plugPage`. */
export function realPage(): Surroundings {
  return {
    hidden: () => document.hidden,
    reload: () => location.reload(),
    killedWhenHidden: mobileAgent() ?? true,
    locks: typeof navigator.locks?.request === 'function' ? navigator.locks : undefined,
    onPage(event, listener) {
      const target: EventTarget = event === 'pagehide' || event === 'beforeunload' ? window : document
      target.addEventListener(event, listener)
      return () => target.removeEventListener(event, listener)
    },
    onStorage(listener) {
      const follow = (event: StorageEvent): void => {
        if (event.storageArea === localStorage) listener(event.key, event.newValue)
      }
      window.addEventListener('storage', follow)
      return () => window.removeEventListener('storage', follow)
    },
    openChannel: (name) => (typeof BroadcastChannel === 'function' ? new BroadcastChannel(name) : undefined),
  }
}

/** The derivation thread from verified bytes, for `plugWorker`. It gets the core that the page verified and compiled. */
export function realWorker(): WorkerSource {
  return {
    core: () => _wasmMod,
    start: async () => new Worker(await sriWorkerUrl(derivationWorker), { type: 'module' }),
    prepare: () => void sriWorkerUrl(derivationWorker).catch(() => {}),
  }
}
