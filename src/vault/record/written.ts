/**
 * What grows with the people of an account, as it stands in the record. Every save writes hundreds of them and thousands of
 * messages, and hardly one has changed since the last: their parts stay encoded with every value behind them, for comparing
 * those costs a fraction of writing them anew.
 */
import { enc } from '../../base/bytes.ts'
import type { Piece } from '../../base/pieces.ts'
import type { Contact, Message } from '../../state/types.ts'
import { objectPieces } from './pieces.ts'
import { sanitizeMsgs } from './sanitize.ts'

interface Written<Json> {
  /** Keys and plain values in their order, whatever they are nested in. */
  values: unknown[]
  json: Json
}
const messagesOf = new WeakMap<Contact, Written<Uint8Array>>()
const fieldsOf = new WeakMap<Contact, Written<[before: Uint8Array, after: Uint8Array]>>()
/** Ends an object, so that a field cannot slip into its neighbour unseen. */
const END = Symbol('end')
/** Begins a list, whose places are not named: to name them costs more than to compare what stands there. */
const LIST = Symbol('list')

/** Keys are replaced and never changed in place, so their bytes count as one value. */
const isPlainValue = (value: unknown): boolean => typeof value !== 'object' || value === null || ArrayBuffer.isView(value)

function collect(value: unknown, into: unknown[]): void {
  if (isPlainValue(value)) return void into.push(value)
  if (Array.isArray(value)) {
    into.push(LIST)
    for (const held of value) collect(held, into)
  } else {
    for (const key in value as object) {
      into.push(key)
      collect((value as Record<string, unknown>)[key], into)
    }
  }
  into.push(END)
}

/** Where the comparison stands after an equal object, or -1. */
function follow(value: object, values: readonly unknown[], from: number): number {
  if (Array.isArray(value)) return followList(value, values, from)
  let at = from
  for (const key in value) {
    if (values[at++] !== key) return -1
    const held = (value as Record<string, unknown>)[key]
    if (held === values[at]) at++
    else if (isPlainValue(held)) return -1
    else if ((at = follow(held as object, values, at)) < 0) return -1
  }
  return values[at] === END ? at + 1 : -1
}

function followList(list: readonly unknown[], values: readonly unknown[], from: number): number {
  let at = from
  if (values[at++] !== LIST) return -1
  for (const held of list) {
    if (held === values[at]) at++
    else if (isPlainValue(held) || (at = follow(held as object, values, at)) < 0) return -1
  }
  return values[at] === END ? at + 1 : -1
}

/** As `follow`, which engines run at half the speed since it meets every kind of object: these are tens of thousands at each save. */
function isSame(messages: readonly Message[], values: readonly unknown[]): boolean {
  let at = 0
  for (const message of messages) {
    for (const key in message) {
      if (values[at++] !== key) return false
      const held = message[key as keyof Message]
      if (held === values[at]) at++
      else if (isPlainValue(held) || (at = follow(held as object, values, at)) < 0) return false
    }
    if (values[at++] !== END) return false
  }
  return at === values.length
}

export function messagesJson(c: Contact): Uint8Array {
  const before = messagesOf.get(c)
  if (before && isSame(c.messages, before.values)) return before.json
  // What is in progress may hold anything, itself included: it is neither written nor remembered.
  const messages = sanitizeMsgs(c.messages)
  if (before && isSame(messages, before.values)) return before.json
  const values: unknown[] = []
  for (const message of messages) collect(message, values)
  const json = enc(JSON.stringify(messages))
  messagesOf.set(c, { values, json })
  return json
}

/** Gives JSON of a value, written anew only when something in it is another. */
export function remembered<T>(write: (value: T) => string = JSON.stringify): (value: T) => Uint8Array {
  let last: Written<Uint8Array> | undefined
  return (value) => {
    // In its place, since hardly anything has changed: listing all values costs several times as much.
    if (last && !isPlainValue(value) && follow(value as object, last.values, 0) === last.values.length) return last.json
    const values: unknown[] = []
    collect(value, values)
    if (!last || !isEqual(last.values, values)) last = { values, json: enc(write(value)) }
    return last.json
  }
}

/** The same for each entry of a table. */
export function rememberedTable<T>(table: () => Record<string, T>, write?: (entry: T) => string): () => Piece[] {
  let known = new Map<string, (entry: T) => Uint8Array>()
  return () => {
    const entries = Object.entries(table()).filter(([, entry]) => entry !== undefined)
    known = new Map(entries.map(([key]) => [key, known.get(key) ?? remembered(write)]))
    return objectPieces(entries.map(([key, entry]) => [key, [known.get(key)!(entry)]]))
  }
}

const isEqual = (a: readonly unknown[], b: readonly unknown[]): boolean => a.length === b.length && a.every((value, at) => value === b[at])

const UNDERSCORE = 95
const isBeside = (key: string): boolean => key.charCodeAt(0) !== UNDERSCORE && key !== 'messages'

function isSameBeside(c: Contact, open: boolean, values: readonly unknown[]): boolean {
  if (values[0] !== open) return false
  let at = 1
  for (const key in c) {
    if (!isBeside(key)) continue
    if (values[at++] !== key) return false
    const held = c[key as keyof Contact]
    if (held === values[at]) at++
    else if (isPlainValue(held) || (at = follow(held as object, values, at)) < 0) return false
  }
  return at === values.length
}

/** What stands before and behind the messages: all other fields, as `write` gives them for a contact that is `open` or not. */
export function aroundMessages(c: Contact, open: boolean, write: () => [string, string]): [Uint8Array, Uint8Array] {
  const before = fieldsOf.get(c)
  if (before && isSameBeside(c, open, before.values)) return before.json
  const values: unknown[] = [open]
  for (const key in c) {
    if (!isBeside(key)) continue
    values.push(key)
    collect(c[key as keyof Contact], values)
  }
  const [head, tail] = write()
  const json: [Uint8Array, Uint8Array] = [enc(head), enc(tail)]
  fieldsOf.set(c, { values, json })
  return json
}
