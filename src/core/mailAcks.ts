/** Delivery v2 acknowledgements: one queue a device, released in cells of one size, each at its own moment. */

const unbuilt = (): never => {
  // Because the arrow is typed `never`, `return unbuilt()` fits whatever result a signature
  // declares, be it bytes, a number or a receipt.
  throw new Error('not built yet')
}

/**
 * The type shows callers nothing but `free`, so code that holds one can hand it to `push` or
 * release it, but cannot read it.
 */
export interface Mail2Receipt {
  free(): void
}

export function mail2_receipt(_account: Uint8Array, _env2: Uint8Array): Mail2Receipt {
  return unbuilt()
}

export function mail2_ack_request(_cell: Uint8Array): Uint8Array {
  return unbuilt()
}

/**
 * Each member throws through `unbuilt`, the getters included, so merely reading `len` or
 * `is_empty` raises. No constructor is declared: `new Mail2Acks()` itself succeeds, and the error
 * comes with the first use.
 */
export class Mail2Acks {
  static restore(_b: Uint8Array, _now_ms: number): Mail2Acks {
    return unbuilt()
  }
  export(): Uint8Array {
    return unbuilt()
  }
  push(_r: Mail2Receipt, _owner: string, _now_ms: number): boolean {
    return unbuilt()
  }
  pushFile(
    _mailbox_id: Uint8Array,
    _place: Uint8Array,
    _born_d: number,
    _owner: string,
    _now_ms: number,
  ): boolean {
    return unbuilt()
  }
  reackWanted(_env2: Uint8Array, _now_ms: number): boolean {
    return unbuilt()
  }
  takeDue(_now_ms: number): number {
    return unbuilt()
  }
  cellPayload(_i: number): Uint8Array | undefined {
    return unbuilt()
  }
  cellTier(_i: number): number {
    return unbuilt()
  }
  settle(_i: number, _sent: boolean, _now_ms: number): void {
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
  setInvisible(_on: boolean): void {
    unbuilt()
  }
  free(): void {
    unbuilt()
  }
}
