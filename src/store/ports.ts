/** What stored lines need from the screens and from features further down. `src/app` plugs it in. */

export interface StorePorts {
  /** Starts to fade the bubble with this local id; false when it isn't on screen. */
  fadeBubble(id: string): boolean
  /** Decoded copies of a stored file that was deleted: its display address, voice clip, poster. */
  forgetFile(id: string): void
  /** Opens a Zelna name; absent while the name service isn't loaded. */
  openName?: (reference: string) => Promise<void>
}

export const ports: StorePorts = {
  fadeBubble: () => false,
  forgetFile() {},
}
export function plugStore(real: Partial<StorePorts>): void {
  Object.assign(ports, real)
}
