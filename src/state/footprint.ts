/** How much memory the page takes, for the diagnosis: ten minutes of it, from the first seconds on. */
import { liveObjects } from '../core/index.ts'

const EVERY_MS = 10_000
const KEPT = 60
const MIB = 2 ** 20

/** Seconds since the start, MB of the page's own heap, MB of the core, and results of the core that nobody gave back. -1: not known. */
export type MemorySample = readonly [seconds: number, heap: number, core: number, objects: number]
export const _memRing: MemorySample[] = []

const startedAt = performance.now()

export function memSample(): void {
  const { usedJSHeapSize: heap } = (performance as { memory?: { usedJSHeapSize: number } }).memory ?? {}
  const core = (globalThis as { __zelnaWasmMem?: WebAssembly.Memory }).__zelnaWasmMem?.buffer.byteLength
  _memRing.push([
    Math.round((performance.now() - startedAt) / 1000), heap === undefined ? -1 : Math.round(heap / MIB),
    core === undefined ? -1 : Math.round((core / MIB) * 10) / 10, Object.values(liveObjects()).reduce((sum, count) => sum + count, 0),
  ])
  if (_memRing.length > KEPT) _memRing.shift()
}

export const watchMemory = (): void => void setInterval(memSample, EVERY_MS)
