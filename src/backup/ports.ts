/** What leaving and coming back need of the screens. `src/app` plugs them in; without them every question is refused. */
import type { BackupSink } from './container/write.ts'

export interface PasswordQuestion {
  title?: string
  desc?: string
  /** Takes seconds, while the sheet stays. Gives the words for what is wrong with it, or null. */
  check?(password: string): Promise<string | null>
}

/** The sheet that shows an import at work. */
export interface Progress {
  /** `on` once the person wants it stopped. */
  open(): { on: boolean }
  text(text: string): void
  start(): void
  write(done: number, total: number): void
  close(): void
}

export interface BackupScreens {
  /** A download of any size, where the browser has somebody to give it out; `abort` ends its waits. */
  canStream(): boolean
  streamToDisk(name: string, abort: { on: boolean }): Promise<BackupSink>
  /**
   * `create`: a new password, strong enough and typed twice. Otherwise one that exists, of whatever strength. Null when it
   * was not given.
   */
  backupPassFlow(create: boolean, question?: PasswordQuestion): Promise<string | null>
  /** The sheet for people who come from another device: whoever opened it has been told what it replaces. */
  transferOpen(): boolean
  reload(): void
  /** The browser asks before the page is closed. */
  holdPage(on: boolean): void
  /** The warning of a browser that may throw everything away: true while it stands. */
  offerDurable(): boolean
  progress: Progress
}

export const screens: BackupScreens = {
  canStream: () => false,
  streamToDisk: async () => Promise.reject(new Error('bk-sw-none')),
  backupPassFlow: async () => null,
  transferOpen: () => false,
  reload() {},
  holdPage() {},
  offerDurable: () => false,
  progress: { open: () => ({ on: false }), text() {}, start() {}, write() {}, close() {} },
}
export function plugBackup(real: Partial<BackupScreens>): void {
  Object.assign(screens, real)
}
