/** The few things of a service worker's world that ours uses: the language's own list of them excludes that of pages. */
import type { ToPage } from './names.ts'

export interface Lasting extends Event {
  /** The worker lives until this ends. */
  waitUntil(work: Promise<unknown>): void
}
export interface Asked extends Lasting {
  readonly request: Request
  respondWith(answer: Response | Promise<Response>): void
}
export interface Told extends Lasting {
  readonly data: unknown
  readonly ports: readonly MessagePort[]
  readonly source: { readonly id: string } | null
}
export interface Clicked extends Lasting {
  readonly notification: Notification
}
interface Window {
  readonly id: string
  readonly visibilityState: DocumentVisibilityState
  focus(): Promise<unknown>
  postMessage(message: ToPage): void
}

export interface WorkerScope {
  readonly registration: ServiceWorkerRegistration
  readonly clients: {
    claim(): Promise<void>
    matchAll(which: { type: 'window'; includeUncontrolled?: boolean }): Promise<Window[]>
    openWindow(url: string): Promise<unknown>
  }
  skipWaiting(): Promise<void>
  addEventListener(type: 'install' | 'activate' | 'push', listener: (event: Lasting) => void): void
  addEventListener(type: 'fetch', listener: (event: Asked) => void): void
  addEventListener(type: 'message', listener: (event: Told) => void): void
  addEventListener(type: 'notificationclick', listener: (event: Clicked) => void): void
}
export const scope = globalThis as unknown as WorkerScope
