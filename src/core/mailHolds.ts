/** Delivery v2 hold marks: which mailboxes relays are asked to keep for long, when, and the work that pays for it. */

const unbuilt = (): never => {
  throw new Error('not built yet')
}

/**
 * Takes its arguments in the same order as the function of this name in mail-holds.ts. There
 * undefined means that the slice of tries held no fitting work; here the call throws before any
 * result, so undefined is not to be read that way.
 */
export function mail2_grind_hold_bits(
  _mailbox_id: Uint8Array,
  _until_h: number,
  _bits: number,
  _start: number,
  _iters: number,
): Uint8Array | undefined {
  return unbuilt()
}

export function mail2_grind_hold(
  _mailbox_id: Uint8Array,
  _until_h: number,
  _surge: number,
  _start: number,
  _iters: number,
): Uint8Array | undefined {
  return unbuilt()
}

export function mail2_hold_request(_body: Uint8Array): Uint8Array {
  return unbuilt()
}

/**
 * Shares its name with the class in mail-holds.ts, yet the import path matters: this one has no
 * `renew`, does not extend `CoreObject` and throws from each member, `free` included. A `finally`
 * that frees it would therefore raise as well.
 */
export class Mail2Holds {
  static restore(_b: Uint8Array): Mail2Holds {
    return unbuilt()
  }
  export(): Uint8Array {
    return unbuilt()
  }
  add(_mailbox_id: Uint8Array, _owner: string, _now_ms: number): boolean {
    return unbuilt()
  }
  addFile(_mailbox_id: Uint8Array, _owner: string, _bits: number, _now_ms: number): boolean {
    return unbuilt()
  }
  takeDue(_now_ms: number): Uint8Array {
    return unbuilt()
  }
  maySend(_mailbox_id: Uint8Array): boolean {
    return unbuilt()
  }
  sent(_mailbox_id: Uint8Array, _until_h: number): void {
    unbuilt()
  }
  failed(_mailbox_id: Uint8Array, _now_ms: number): void {
    unbuilt()
  }
  remove(_mailbox_id: Uint8Array): void {
    unbuilt()
  }
  nextDue(): number {
    return unbuilt()
  }
  get len(): number {
    return unbuilt()
  }
  get is_empty(): boolean {
    return unbuilt()
  }
  retainOwners(_live: string): void {
    unbuilt()
  }
  sessionStart(_now_ms: number): void {
    unbuilt()
  }
  setInvisible(_on: boolean, _now_ms: number): void {
    unbuilt()
  }
  free(): void {
    unbuilt()
  }
}
