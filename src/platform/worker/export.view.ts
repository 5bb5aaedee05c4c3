/** The page's side of a download that the service worker gives out piece by piece. */
import type { BackupSink } from '../../backup/index.ts'
import { hex } from '../../base/bytes.ts'
import { now, since, withTimeout } from '../../base/time.ts'
import { make } from '../../kit/index.view.ts'
import { EXPORT_PATH, type ToWorker } from './names.ts'

const READY_MS = 5000
/** Until the browser asks for the first piece, and for any later one. */
const FIRST_MS = 30_000
const STALL_MS = 180_000
const TICK_MS = 400
/** So long nothing is heard before somebody asks whether the worker still knows of it: one that died tells nobody. */
const ASK_MS = 5000
const END_MS = 10_000

type FromWorker = { t: 'ready' | 'want' | 'done' } | { t: 'gone'; why?: string }

const tellWorker = (message: ToWorker, port: MessagePort): void => navigator.serviceWorker.controller?.postMessage(message, [port])

/** One piece is on its way at a time, and only once it was asked for. */
export async function streamToDisk(name: string, abort: { on: boolean }): Promise<BackupSink> {
  const token = hex(crypto.getRandomValues(new Uint8Array(16)))
  const { port1: port, port2 } = new MessageChannel()
  const heard = { ready: false, begun: false, wanted: 0, done: false, gone: '' }
  let wake = (): void => {}
  port.onmessage = ({ data }: MessageEvent<FromWorker>) => {
    if (data.t === 'ready') heard.ready = true
    else if (data.t === 'done') heard.done = true
    else if (data.t === 'gone') heard.gone = data.why || 'gone'
    else {
      heard.begun = true
      heard.wanted++
    }
    wake()
  }
  const news = (): Promise<void> => withTimeout(new Promise<void>((resolve) => (wake = resolve)), TICK_MS).catch(() => {})
  let ended = false
  const until = async (met: () => boolean, longest: number, late: string): Promise<void> => {
    const from = now()
    let asked = from
    while (!met()) {
      if (heard.gone) throw new Error(`bk-sw-${heard.gone}`)
      if (abort.on && !ended) throw new Error('bk-cancel')
      if (since(from) > longest) throw new Error(late)
      if (since(asked) > ASK_MS) {
        asked = now()
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = port.onmessage
        tellWorker({ t: 'export-ask', token }, port2)
      }
      await news()
    }
  }
  const stop = (): void => {
    port.postMessage({ t: 'abort' })
    port.close()
  }

  tellWorker({ t: 'export-begin', token, filename: name }, port2)
  try {
    await until(() => heard.ready, READY_MS, 'bk-sw-timeout')
    // Chromium takes a link that names its file past the worker. The answer names it, and keeps the page where it is.
    const link = make('a')
    Object.assign(link, { href: EXPORT_PATH + token, rel: 'noopener' })
    link.click()
    await until(() => heard.begun, FIRST_MS, 'bk-sw-nofetch')
  } catch (error) {
    stop()
    throw error
  }

  return {
    tier: 'sw',
    async write(bytes) {
      await until(() => heard.wanted > 0 && !heard.gone, STALL_MS, 'bk-sw-stall')
      heard.wanted--
      port.postMessage({ t: 'chunk', b: bytes })
    },
    /** Only the worker's word tells that the browser has all of it. */
    async close() {
      ended = true
      port.postMessage({ t: 'end' })
      await until(() => heard.done, END_MS, 'bk-unproven')
      port.close()
    },
    abort: async () => stop(),
  }
}
