/**
 * The sealed archive: every message that left the live list of a chat, one record each, in the order of its sequence
 * number. No operation raises; a store that gives no answer says nothing about what it holds.
 */
import { dec, enc } from '../base/bytes.ts'
import { idbRun } from '../base/indexed.ts'
import { signal } from '../base/signal.ts'
import { IDB_ARCH } from '../base/store-names.ts'
import { open_local, seal_local } from '../core/index.ts'
import { state } from '../state/state.ts'
import type { Message, PeerKey } from '../state/types.ts'
import { sanitizeMsgs } from '../vault/index.ts'
import { ensureFileKey } from './files/key.ts'

const STORE = 'arch'

/** Messages went, or name other files than before. */
export const archiveThinned = signal<void>()

/** Leading zeros make the order of keys the order of numbers. */
const archKey = (k: PeerKey, seq: number): string => `${k}/${String(seq).padStart(12, '0')}`
const rangeOf = (k: PeerKey): IDBKeyRange => IDBKeyRange.bound(`${k}/`, `${k}/\uffff`)

/** The highest number stored for the contact, -1 without any; null when the store can't tell: then nothing may be written. */
export async function archMaxSeq(k: PeerKey): Promise<number | null> {
  const found = await idbRun<number>(IDB_ARCH(), STORE, 'readonly', (store, give) => {
    const request = store.openKeyCursor(rangeOf(k), 'prev')
    request.onsuccess = () => give(request.result ? Number(String(request.result.key).slice(k.length + 1)) || 0 : -1)
  })
  return found.ok ? (found.value ?? null) : null
}

const sealMessage = (message: Message, archSeq: number, chat: PeerKey): Uint8Array =>
  seal_local(ensureFileKey(), enc(JSON.stringify({ ...sanitizeMsgs([message])[0], archSeq, chat })))

/** Writes the messages from `first` on in one transaction; true once the disk has them, for they leave the record next. */
export async function archPutAll(k: PeerKey, first: number, messages: readonly Message[]): Promise<boolean> {
  try {
    const sealed = messages.map((message, at) => sealMessage(message, first + at, k))
    const written = await idbRun(IDB_ARCH(), STORE, 'readwrite', (store) => {
      sealed.forEach((value, at) => store.put(value, archKey(k, first + at)))
    }, { strict: true })
    return written.ok
  } catch {
    return false
  }
}

/** Whoever holds the disk can lay a sealed record under another name: one that says it belongs elsewhere is none of this chat. */
function openMessage(value: unknown, k: PeerKey): Message | null {
  try {
    const { chat = k, ...message } = JSON.parse(dec(open_local(state.fileKey!, value as Uint8Array))) as Message & { chat?: PeerKey }
    return chat === k ? message : null
  } catch {
    return null
  }
}

/** As it stands among those whose deletion the store has yet to confirm. */
export const goneName = (k: PeerKey, id: string): string => `${k}/${id}`
/** Nobody gets to see them any more. */
const isGone = (k: PeerKey, { id }: Message): boolean => !!id && state.archGone.length > 0 && state.archGone.includes(goneName(k, id))

/**
 * Changes one archived message in its place. False: it stands there no longer, for it was deleted. Null: the store gives no
 * answer. It is looked up and written in one transaction, so that a deleted message never comes back.
 */
export async function archChange(k: PeerKey, seq: number, id: string, change: (m: Message) => void): Promise<boolean | null> {
  if (!state.fileKey) return null
  const found = await idbRun<boolean>(IDB_ARCH(), STORE, 'readwrite', (store, give) => {
    const request = store.get(archKey(k, seq))
    request.onsuccess = () => {
      const message = openMessage(request.result, k)
      if (message?.id !== id) return
      change(message)
      store.put(sealMessage(message, seq, k), archKey(k, seq))
      give(true)
    }
  }, { strict: true })
  archiveThinned.emit()
  return found.ok ? !!found.value : null
}

/** The messages with numbers from `low` up to below `high`; null when the store gives no answer. */
export async function archRead(k: PeerKey, low: number, high: number): Promise<Message[] | null> {
  if (!state.fileKey) return null
  const found = await idbRun<[IDBValidKey[], unknown[]]>(IDB_ARCH(), STORE, 'readonly', (store, give) => {
    const range = IDBKeyRange.bound(archKey(k, low), archKey(k, high), false, true)
    const names = store.getAllKeys(range)
    const values = store.getAll(range)
    values.onsuccess = () => give([names.result, values.result])
  })
  if (!found.ok) return null
  const [names, values] = found.value ?? [[], []]
  return values.flatMap((value, at) => {
    const message = openMessage(value, k)
    // The oldest ones were stored without their number.
    return message && !isGone(k, message) ? [{ ...message, archSeq: Number(String(names[at]).slice(k.length + 1)) }] : []
  })
}

type Found = [key: string, m: Message]
/** Walks the contact's history from its oldest message on; for rare needs. */
export const archFind = async (k: PeerKey, pred: (m: Message) => boolean): Promise<Found | null> =>
  (await walk(k, (message) => !isGone(k, message) && pred(message))).found ?? null

async function walk(k: PeerKey, pred: (m: Message) => boolean): Promise<{ ok: boolean; found?: Found }> {
  if (!state.fileKey) return { ok: true }
  const found = await idbRun<Found>(IDB_ARCH(), STORE, 'readonly', (store, give) => {
    const request = store.openCursor(rangeOf(k))
    request.onsuccess = () => {
      const cursor = request.result
      if (!cursor) return
      const message = openMessage(cursor.value, k)
      if (message && pred(message)) give([String(cursor.key), message])
      else cursor.continue()
    }
  })
  return found.ok ? { ok: true, found: found.value } : { ok: false }
}

const PAGE = 200

/** Every archived message of every chat, a page at a time. False: the store did not tell all of it. */
export async function archEach(visit: (m: Message) => void): Promise<boolean> {
  for (let after: IDBValidKey | undefined; ;) {
    const page = await idbRun<[IDBValidKey[], unknown[]]>(IDB_ARCH(), STORE, 'readonly', (store, give) => {
      const rest = after === undefined ? null : IDBKeyRange.lowerBound(after, true)
      const names = store.getAllKeys(rest, PAGE)
      const values = store.getAll(rest, PAGE)
      values.onsuccess = () => give([names.result, values.result])
    })
    if (!page.ok || !page.value) return false
    const [names, values] = page.value
    values.forEach((value, at) => {
      const message = openMessage(value, String(names[at]).split('/')[0]!)
      if (message) visit(message)
    })
    if (names.length < PAGE) return true
    after = names.at(-1)
  }
}

async function remove(...what: (() => string | IDBKeyRange)[]): Promise<boolean> {
  const { ok } = await idbRun(IDB_ARCH(), STORE, 'readwrite', (store) => what.forEach((one) => store.delete(one())))
  archiveThinned.emit()
  return ok
}

export const archDelete = (recordKey: string): Promise<boolean> => remove(() => recordKey)
export const archDelMsg = (k: PeerKey, seq: number): Promise<boolean> => remove(() => archKey(k, seq))
export const archDelAll = (k: PeerKey, seqs: readonly number[]): Promise<boolean> => remove(...seqs.map((seq) => () => archKey(k, seq)))
export const archDelRange = (k: PeerKey, first: number, count: number): Promise<boolean> =>
  remove(() => IDBKeyRange.bound(archKey(k, first), archKey(k, first + count), false, true))
/** False: the history may still lie there. */
export const archDeleteContact = (k: PeerKey): Promise<boolean> => remove(() => rangeOf(k))

/** For messages archived before they carried their number. True also where there is none. */
export async function archDropMsgId(k: PeerKey, id: string): Promise<boolean> {
  const { ok, found } = await walk(k, (message) => message.id === id)
  return found ? archDelete(found[0]) : ok
}
