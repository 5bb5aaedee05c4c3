/**
 * What the last second brought. A large record takes its time to the disk, and a page that closes or is killed does not wait for
 * it. So whatever must not be lost meanwhile also stands in a small sealed note beside the record, from the very call that made
 * it until a record that holds it has landed.
 */
import { b64dec, b64enc } from '../../base/base64.ts'
import { bytesEq, dec, enc, wipeBytes } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { messageOf } from '../../base/errors.ts'
import { markDirty } from '../../base/screens.ts'
import { withTimeout } from '../../base/time.ts'
import { open_local, seal_local } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import { keys } from '../secrets.ts'
import { may } from '../may.ts'

const NOTE_KEY = 'zelna_note'

/** Puts into memory what the loaded record may lack, or hold already. */
type Taker = (name: string, value: never) => void
const takers: Record<string, Taker> = {}
/** Each kind of line has one owner. Before the first load. */
export function plugNote<Value>(kind: string, take: (name: string, value: Value) => void): void {
  takers[kind] = take as Taker
}

interface Line {
  /** Records count their lines, too: one that counts further holds this one. */
  n: number
  kind: string
  name: string
  value: unknown
}
let lines: Line[] = []

/** A copy of what seals the record on the disk: while a password is being set, the next start opens either with it or with the new key. */
let recordKey: Uint8Array | undefined
export function forgetNoteKey(): void {
  wipeBytes(recordKey)
  recordKey = undefined
}

const without = (kind: string, name: string): Line[] => lines.filter((line) => line.kind !== kind || line.name !== name)

/** A disk that takes longer says so elsewhere, and people want to see what they wrote. */
const LANDING_MS = 3000
interface Landing {
  done: Promise<void>
  /** A screen left it out meanwhile. */
  wanted: boolean
}
const landing = new Map<string, Landing>()

/**
 * What stands on the screen counts as kept. So a text appears once the disk has its line, some hundredths of a second after the
 * press, and whatever holds up the page waits for that, too.
 */
export const landed = (name: string): Promise<void> => landing.get(name)?.done ?? Promise.resolve()
export function mayShow(name: string): boolean {
  const one = landing.get(name)
  if (one) one.wanted = true
  return !one
}

function follow(name: string): void {
  const one: Landing = { done: withTimeout(device.kept(), LANDING_MS).then(() => {}, () => {}), wanted: false }
  landing.set(name, one)
  void one.done.then(() => {
    if (landing.get(name) === one) landing.delete(name)
    if (one.wanted) markDirty('chat', 'contacts')
  })
}

/**
 * Called right after `value` was put into the state, which still has to be saved as ever. It takes the place of an earlier line of
 * this kind and name. Cheap, however large the account is.
 */
export function jot(kind: string, name: string, value: unknown): void {
  if (!may('change') || !keys.vaultKey) return
  lines = [...without(kind, name), { n: ++state.noted, kind, name, value }]
  write()
  follow(name)
}

/** What was taken back must not return. */
export function strike(kind: string, name: string): void {
  const left = without(kind, name)
  if (left.length === lines.length) return
  lines = left
  write()
}

function write(): void {
  if (!lines.length) return device.remove(NOTE_KEY)
  if (!keys.vaultKey) return
  const text = enc(JSON.stringify(lines))
  const owners = recordKey && !bytesEq(recordKey, keys.vaultKey) ? [keys.vaultKey, recordKey] : [keys.vaultKey]
  device.set(NOTE_KEY, owners.map((key) => b64enc(seal_local(key, text))).join(' '))
}

/** A record that holds the first `noted` lines is on the disk, sealed with `key`, a copy that is given away here. */
export function noteLanded(noted: number, key: Uint8Array): void {
  const isOtherKey = !!recordKey && !bytesEq(recordKey, key)
  forgetNoteKey()
  recordKey = key
  const left = lines.filter(({ n }) => n > noted)
  // What is left must not wait for the next record either: the old password would open it until then.
  if (left.length === lines.length && !isOtherKey) return
  lines = left
  write()
}

/** After the record stands in memory. A note under another key is of another account, or of a time before the last record. */
export function takeNote(): void {
  lines = []
  if (!keys.vaultKey) return
  forgetNoteKey()
  recordKey = keys.vaultKey.slice()
  const held = device.get(NOTE_KEY)?.split(' ').map((sealed) => opened(sealed, recordKey!)).find((one) => one)
  lines = held?.filter(({ n }) => n > state.noted) ?? []
  for (const { n, kind, name, value } of lines) {
    state.noted = Math.max(state.noted, n)
    try {
      takers[kind]?.(name, value as never)
    } catch (error) {
      console.error('Zelna: a line of the note was not taken:', messageOf(error))
    }
  }
}

function opened(sealed: string, key: Uint8Array): Line[] | undefined {
  try {
    return JSON.parse(dec(open_local(key, b64dec(sealed)))) as Line[]
  } catch {
    return undefined
  }
}
