/**
 * Envelopes in their boxes: delivery queues are one set of boxes, mailboxes another. The bytes lie on disk, a label of
 * each in memory. An envelope can be fetched once it is durable, and is gone once it was removed, whatever the disk says.
 */
import type { Reference } from './links/goods.ts'
import { Shelf, type Handle } from './shelf.ts'
import { recordKey, type Change, type Store } from './store.ts'

const MARK = 16
const LABEL_VALUE = 6 + MARK
/** Between two of these, others have their turn. */
const EXPIRE_AT_ONCE = 1000

export interface Envelope {
  box: Uint8Array
  id: Uint8Array
  bytes: Uint8Array
  /** When `bytes` only says where the envelope lies: its length there. */
  size?: number
  day: number
  until: number
  /** 16 bytes kept beside the envelope: what shows the right to remove it, or to have laid it. */
  mark: Uint8Array
}

export class Boxes {
  private readonly bodies: string

  private constructor(private readonly store: Store, readonly shelf: Shelf, private readonly labels: string) {
    this.bodies = labels.toUpperCase()
  }

  /** `name` is one lower-case letter that no other records of the store begin with, in either case. */
  static async open(store: Store, name: string, seed: number): Promise<Boxes> {
    const boxes = new Boxes(store, new Shelf(seed), name)
    for await (const some of store.entries(recordKey(name))) {
      for (const [key, value] of some) {
        const view = new DataView(value.buffer, value.byteOffset, value.length)
        const day = key[17]! * 256 + key[18]!
        const label = { day, until: view.getUint16(0), size: view.getUint32(2) }
        boxes.shelf.add(key.subarray(1, 17), key.subarray(19), value.subarray(6), label)
      }
    }
    return boxes
  }

  /** Resolves when the envelope is durable. `also` rides the same commit. */
  async put(envelope: Envelope, also: readonly Change[] = []): Promise<Handle> {
    const { box, id, bytes, size = bytes.length, day, until, mark } = envelope
    const value = labelValue(until, size, mark)
    await this.store.commit([{ key: this.labelKey(box, day, id), value }, { key: recordKey(this.bodies, id), value: bytes }, ...also])
    // The same envelope may have come twice while the disk was busy.
    return this.shelf.find(box, id) ?? this.shelf.add(box, id, mark, { day, until, size })
  }

  bytesOf(handle: Handle): Uint8Array | undefined {
    return this.store.getReadable(recordKey(this.bodies, this.shelf.idOf(handle)))
  }

  read(box: Uint8Array, id: Uint8Array): Uint8Array | undefined {
    const handle = this.shelf.find(box, id)
    return handle === undefined ? undefined : this.bytesOf(handle)
  }

  /** What lies in one box, or in all. */
  async *references(box?: Uint8Array): AsyncGenerator<Reference> {
    for (const handle of box ? this.shelf.of(box) : this.shelf.all()) yield { box: this.shelf.boxOf(handle), id: this.shelf.idOf(handle) }
  }

  /** They are out of reach at once; resolves when no restart brings them back. `also` rides the same commit. */
  remove(handles: readonly Handle[], also: readonly Change[] = []): Promise<void> {
    const changes = [...also]
    for (const handle of handles) {
      if (!this.shelf.has(handle)) continue
      changes.push({ key: this.labelKeyOf(handle) }, { key: recordKey(this.bodies, this.shelf.idOf(handle)) })
      this.store.freed += this.shelf.labelOf(handle).size
      this.shelf.remove(handle)
    }
    return changes.length ? this.store.commit(changes) : Promise.resolve()
  }

  /** From now on it is kept until another day, under another mark. */
  relabel(handle: Handle, until: number, mark: Uint8Array): Promise<void> {
    const value = labelValue(until, this.shelf.labelOf(handle).size, mark)
    this.shelf.keepUntil(handle, until)
    this.shelf.setMark(handle, mark)
    return this.store.commit([{ key: this.labelKeyOf(handle), value }])
  }

  /** Removes what is past its last day. */
  async expire(today: number): Promise<void> {
    let some: Handle[] = []
    for (const handle of this.shelf.outdated(today)) {
      if (some.push(handle) < EXPIRE_AT_ONCE) continue
      await this.remove(some)
      some = []
    }
    await this.remove(some)
  }

  private labelKeyOf(handle: Handle): Uint8Array {
    return this.labelKey(this.shelf.boxOf(handle), this.shelf.labelOf(handle).day, this.shelf.idOf(handle))
  }

  private labelKey(box: Uint8Array, day: number, id: Uint8Array): Uint8Array {
    return recordKey(this.labels, box, Uint8Array.of(day >> 8, day), id)
  }
}

function labelValue(until: number, size: number, mark: Uint8Array): Uint8Array {
  const value = new Uint8Array(LABEL_VALUE)
  const view = new DataView(value.buffer)
  view.setUint16(0, until)
  view.setUint32(2, size)
  value.set(mark, 6)
  return value
}
