/**
 * The page's side of the service worker. A worker sees every request of the page, so only the one that belongs to this
 * release is let in, byte for byte. The one that is there stays whatever the server has now: it guards the page.
 */
import { b64enc } from '../../base/base64.ts'
import { messageOf } from '../../base/errors.ts'
import { inShell } from '../shell.ts'
import { WORKER_FILE, type ToPage, type ToWorker } from './names.ts'

/** Set by the build: base64 of the SHA-256 of the worker's file. */
declare const __SW_SHA256__: string | undefined
const SW_SHA256 = typeof __SW_SHA256__ === 'undefined' ? '' : __SW_SHA256__

let _swReg: ServiceWorkerRegistration | null = null

export async function registerPushSW(digest = SW_SHA256): Promise<ServiceWorkerRegistration | null> {
  if (_swReg) return _swReg
  const workers = globalThis.navigator?.serviceWorker
  if (!workers || inShell()) return null
  try {
    if (digest && !digest.startsWith('__') && (await digestOf(WORKER_FILE)) !== digest) {
      console.warn('Zelna: SW hash mismatch — refusing to register')
      return null
    }
    _swReg = await workers.register(WORKER_FILE, { scope: '/', updateViaCache: 'none' })
  } catch (error) {
    console.warn('Zelna: SW register failed', messageOf(error))
  }
  return _swReg
}

async function digestOf(path: string): Promise<string> {
  const answer = await fetch(path, { cache: 'no-store' })
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
  return b64enc(new Uint8Array(await crypto.subtle.digest('SHA-256', await answer.arrayBuffer())))
}

/** What a worker says to its pages. */
export function heedWorker(onNoticeClick: () => void): void {
  globalThis.navigator?.serviceWorker?.addEventListener('message', ({ data, source }: MessageEvent<ToPage>) => {
    if (data.t === 'stay-awake') (source as ServiceWorker).postMessage({ t: 'awake' } satisfies ToWorker)
    if (data.t === 'notice-click') onNoticeClick()
  })
}
