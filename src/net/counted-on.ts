/**
 * How many relays have to take something before it counts as sent. Whatever needs several asks here: texts, pictures and posts by
 * way of the deposits, and the pieces of files. A relay that takes nothing, full or silent, is offered on like any other, but after
 * a minute no longer counted: it must stop nobody whom a dead one would not.
 */
import { span } from '../base/time.ts'
import { world } from './world.ts'

/** Neither of them alone can lose it. */
const ENOUGH = 2
const PATIENCE_MS = 60_000

/**
 * Its first and its latest refusal since it took something. Only the time between them counts: after one long ago it was just not asked.
 * By the object asked, so that one without room for files still counts for texts.
 */
const refusals = new WeakMap<object, { first: number; latest: number }>()

export function noteTaken(relay: object): void {
  refusals.delete(relay)
}

/** For reasons of its own: what is wrong with one request says nothing about the relay. */
export function noteRefusing(relay: object): void {
  refusals.set(relay, { first: refusals.get(relay)?.first ?? world.now(), latest: world.now() })
}

function isCountedOn(relay: object): boolean {
  const { first, latest } = refusals.get(relay) ?? { first: 0, latest: 0 }
  // The clock may have been set back in between.
  return latest >= first && latest - first < span(PATIENCE_MS)
}

/** Where all of them were silent it was the line, which says nothing about any. */
export const enoughOf = (relays: readonly object[]): number =>
  Math.min(ENOUGH, Math.max(1, relays.filter(isCountedOn).length || relays.length))

/** It was refused for so long, over all visits, that one relay is enough: whoever looks in for seconds would wait for a full one for ever. */
export const hasWaited = (refusedMs = 0): boolean => refusedMs >= span(PATIENCE_MS)
/** What goes on after such a wait does not begin it anew. */
export const stillWaited = (refusedMs: number): number => Math.min(refusedMs, span(PATIENCE_MS))
