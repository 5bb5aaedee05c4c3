/**
 * The messages of a chat as they stand in the record. Every save writes thousands of them, and hardly one has changed since
 * the last: each chat keeps them encoded with every value behind them, for comparing those costs a fraction of writing them
 * anew.
 */
import { enc } from '../../base/bytes.ts'
import type { Contact, Message } from '../../state/types.ts'
import { sanitizeMsgs } from './sanitize.ts'

interface Written {
  /** Keys and plain values of all messages in their order, whatever they are nested in. */
  values: unknown[]
  json: Uint8Array
}
const written = new WeakMap<Contact, Written>()
/** Ends an object, so that a field cannot slip into its neighbour unseen. */
const END = Symbol('end')

function collect(value: unknown, into: unknown[]): void {
  if (typeof value !== 'object' || value === null) return void into.push(value)
  for (const key in value) {
    into.push(key)
    collect((value as Record<string, unknown>)[key], into)
  }
  into.push(END)
}

/** Where the comparison stands after an equal value, or -1. */
function follow(value: unknown, values: readonly unknown[], from: number): number {
  if (typeof value !== 'object' || value === null) return value === values[from] ? from + 1 : -1
  let at = from
  for (const key in value) {
    if (values[at] !== key) return -1
    at = follow((value as Record<string, unknown>)[key], values, at + 1)
    if (at < 0) return -1
  }
  return values[at] === END ? at + 1 : -1
}

function isSame(messages: readonly Message[], values: readonly unknown[]): boolean {
  let at = 0
  for (const message of messages) {
    at = follow(message, values, at)
    if (at < 0) return false
  }
  return at === values.length
}

export function messagesJson(c: Contact): Uint8Array {
  // First without what is in progress: that may hold anything, itself included.
  const messages = sanitizeMsgs(c.messages)
  const before = written.get(c)
  if (before && isSame(messages, before.values)) return before.json
  const values: unknown[] = []
  for (const message of messages) collect(message, values)
  const json = enc(JSON.stringify(messages))
  written.set(c, { values, json })
  return json
}
