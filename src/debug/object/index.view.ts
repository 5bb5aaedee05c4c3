/**
 * `zelnaDebug`: what the running client answers to whoever drives it, or looks for a fault on a device far away. Each room says in
 * its own `debug.view.ts` what it shows; there is no list to keep.
 */
import { driven } from '../../base/driven.ts'
import { gather, type Shelf } from './gather.ts'

const shelves = import.meta.glob<Shelf>('../../*/debug.view.ts', { eager: true })

/** Before the start, so that the start can be watched too. */
export function wire(): void {
  const members = gather(shelves, driven, (problem) => console.error(`Zelna: two members of one name: ${problem}`))
  Object.assign(globalThis, { zelnaDebug: members })
}
