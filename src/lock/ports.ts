/** What locking needs of the page and of the features below it in the house. `src/app` plugs it in. */
export interface LockPorts {
  hidden(): boolean
  reload(): void
  onVisibility(listener: () => void): void
  /** Every press of a key, a button or a finger. */
  onInput(listener: () => void): void
  /** The half-written text goes into its contact's draft, since a lock ends the page. */
  keepDraft(): unknown
  /** Decrypted pictures and sounds: their addresses die, what plays stops. */
  revokeMedia(): void
  /** The name service's memory and sockets, for a wipe. */
  wipeNames(): void
  /** A push subscription would go on to deliver notices that name the product. */
  disablePush(): void
}

export const ports: LockPorts = {
  hidden: () => false,
  reload() {},
  onVisibility() {},
  onInput() {},
  keepDraft() {},
  revokeMedia() {},
  wipeNames() {},
  disablePush() {},
}
export function plugLock(real: Partial<LockPorts>): void {
  Object.assign(ports, real)
}
