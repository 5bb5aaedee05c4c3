/** A phone's engine and a page in one process. The bridge lasts until `vi.unstubAllGlobals`. */
import { vi } from 'vitest'
import type { Bridge } from '../../src/android/engine/link.ts'
import type { Engine } from './engine.ts'

export function bridgeTo(engine: Engine): void {
  const bridge: Bridge = {
    postMessage: (message) => queueMicrotask(() => engine.take(typeof message === 'string' ? message : Buffer.from(message).toString('base64'))),
    onmessage: null,
  }
  engine.send = (data) => queueMicrotask(() => bridge.onmessage?.({ data }))
  vi.stubGlobal('zelnaNative', bridge)
}
