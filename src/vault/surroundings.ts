/** The page and the facilities between tabs, handed in so that saving and the writer role also run in Node. */

export interface Surroundings {
  hidden(): boolean
  reload(): void
  /** A hidden page may be killed without any event, as on phones: what is saved meanwhile is written at once. */
  killedWhenHidden: boolean
  /** Named locks between tabs; without them a liveness record decides who writes. */
  locks: LockManager | undefined
  /** Follows "visibilitychange", "freeze", "resume", "pagehide" and "beforeunload"; gives the end. */
  onPage(event: PageEvent, listener: () => void): () => void
  /** Changes that other tabs make to the device's key-value store. */
  onStorage(listener: (key: string | null, value: string | null) => void): () => void
  /** The channel between tabs; undefined where there is none. */
  openChannel(name: string): BroadcastChannel | undefined
}
export type PageEvent = 'visibilitychange' | 'freeze' | 'resume' | 'pagehide' | 'beforeunload'

const nowhere = () => () => {}

export const page: Surroundings = {
  hidden: () => false,
  reload() {},
  killedWhenHidden: false,
  locks: undefined,
  onPage: nowhere,
  onStorage: nowhere,
  openChannel: () => undefined,
}
export function plugPage(real: Partial<Surroundings>): void {
  Object.assign(page, real)
}
