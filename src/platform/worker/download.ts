/** Turns what a page sends piece by piece into a download, so that an export of gigabytes never lies in memory. */
import { messageOf } from '../../base/errors.ts'
import { EXPORT_PATH } from './names.ts'
import { scope } from './scope.ts'

type FromPage = { t: 'chunk'; b: Uint8Array } | { t: 'end' } | { t: 'abort' }
type Answer = { t: 'ready' | 'want' | 'done' } | { t: 'gone'; why?: string }

const waiting = new Map<string, { name: string; body: ReadableStream<Uint8Array> }>()
/** By the page that feeds each. */
const running = new Map<string, { page: string; stop(): void }>()
/** Half of what a browser grants a worker that hears nothing. */
const AWAKE_MS = 15_000
let ticking: ReturnType<typeof setInterval> | undefined

export function beginExport(token: string, name: string, port: MessagePort, page: string): void {
  const say = (answer: Answer): void => port.postMessage(answer)
  let over = false
  const end = (): void => {
    over = true
    waiting.delete(token)
    running.delete(token)
  }
  let fed: (() => void) | undefined
  const body = new ReadableStream<Uint8Array>({
    start(stream) {
      // Not an end: the browser must not keep half a file for a whole one.
      const stop = (): void => {
        end()
        stream.error(new Error('the export was stopped'))
      }
      running.set(token, { page, stop })
      port.onmessage = ({ data }: MessageEvent<FromPage>) => {
        if (over) return
        try {
          if (data.t === 'chunk') {
            stream.enqueue(data.b)
          } else if (data.t === 'end') {
            stream.close()
            end()
            say({ t: 'done' })
          } else if (data.t === 'abort') {
            stop()
          }
        } catch (error) {
          end()
          say({ t: 'gone', why: messageOf(error) })
        }
        fed?.()
      }
    },
    // One piece is asked for at a time, when the disk has taken the one before.
    pull: () => new Promise<void>((done) => {
      fed = done
      say({ t: 'want' })
    }),
    cancel() {
      end()
      say({ t: 'gone' })
    },
  }, { highWaterMark: 0 })
  waiting.set(token, { name, body })
  ticking ??= setInterval(stayAwake, AWAKE_MS)
  say({ t: 'ready' })
}

/** Asked by a page that waits: whoever started anew since then has lost its download. */
export function confirmExport(token: string, port: MessagePort): void {
  if (!running.has(token)) port.postMessage({ t: 'gone' } satisfies Answer)
}

export function answerExport(path: string): Response {
  const token = path.slice(EXPORT_PATH.length)
  const file = waiting.get(token)
  // Any other answer would take the place of the page that asked.
  if (!file) return new Response(null, { status: 204 })
  waiting.delete(token)
  return new Response(file.body, {
    headers: {
      'content-type': 'application/octet-stream',
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(file.name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)}`,
      'x-content-type-options': 'nosniff',
      'cache-control': 'no-store',
    },
  })
}

/** Pages answer, and each answer is a sign of life. A page that was closed can send no more. */
async function stayAwake(): Promise<void> {
  const pages = await scope.clients.matchAll({ type: 'window', includeUncontrolled: true })
  for (const { page, stop } of running.values()) if (!pages.some(({ id }) => id === page)) stop()
  if (running.size) return pages.forEach((page) => page.postMessage({ t: 'stay-awake' }))
  clearInterval(ticking)
  ticking = undefined
}
