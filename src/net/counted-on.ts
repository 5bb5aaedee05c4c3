/**
 * How many relays have to take something before it counts as sent. Whatever needs several asks here: texts, pictures and posts by
 * way of the deposits, and the pieces of files. A relay that takes nothing, full or silent, is offered on like any other, but after
 * a minute no longer counted: it must stop nobody whom a dead one would not.
 */
import { span } from '../base/time.ts'
import { elapsed, world } from './world.ts'

/** Neither of them alone can lose it. */
const ENOUGH = 2
const PATIENCE_MS = 60_000

/** Since when it has taken nothing. By the object asked, so that one without room for files still counts for texts. */
const refusingSince = new WeakMap<object, number>()

export function noteTaken(relay: object): void {
  refusingSince.delete(relay)
}

/** For reasons of its own: what is wrong with one request says nothing about the relay. */
export function noteRefusing(relay: object): void {
  if (!refusingSince.has(relay)) refusingSince.set(relay, world.now())
}

const isCountedOn = (relay: object): boolean => !refusingSince.has(relay) || elapsed(refusingSince.get(relay)!) < span(PATIENCE_MS)

/** Where all of them were silent it was the line, which says nothing about any. */
export const enoughOf = (relays: readonly object[]): number =>
  Math.min(ENOUGH, Math.max(1, relays.filter(isCountedOn).length || relays.length))
