import type { Request } from '../src/wire/index.ts'
import type { Boxes } from './boxes.ts'
import { Room } from './room.ts'
import type { Handle } from './shelf.ts'

/** The envelopes of one answer. The first that does not fit ends it: what comes later in a request must not overtake it. */
export class Serving {
  readonly envelopes: Uint8Array[] = []
  readonly taken: Handle[] = []
  isFull = false
  private readonly room: Room

  constructor(private readonly boxes: Boxes, request: Request, private readonly most: number) {
    this.room = new Room(request)
  }

  add(waiting: readonly Handle[]): void {
    for (const handle of waiting) {
      this.isFull = this.envelopes.length === this.most || !this.room.takes(this.boxes.shelf.labelOf(handle).size)
      if (this.isFull) return
      const bytes = this.boxes.bytesOf(handle)
      if (!bytes) continue
      this.envelopes.push(bytes)
      this.taken.push(handle)
    }
  }
}
