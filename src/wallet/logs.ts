/** The logs of money, as this device holds them: proven, and kept on a thread of their own. */
import type { Copy } from './account/copy.ts'
import type { CopyAnswer, CopyQuestion } from './copy.worker.ts'

export type { FoundNote, Point, Wanted } from './account/copy.ts'

type Later<F> = F extends (...args: infer A) => infer R ? (...args: A) => Promise<R> : () => Promise<F>
type All = { [K in keyof Copy]: Later<Copy[K]> }

/** What an account asks of them. */
export type Logs = Pick<All, 'find' | 'path' | 'placesOf' | 'spent'>
/** And whoever brings them up to a block. */
export type LogsKeeper = All & { end(): void }

export interface CopyThread {
  start(): Promise<Worker>
  core(): WebAssembly.Module | undefined
}

export function startLogs({ start, core }: CopyThread): LogsKeeper {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const fail = () => {
    for (const { reject } of waiting.values()) reject(new Error('the thread of the logs ended'))
    waiting.clear()
  }
  const thread = start().then((worker) => {
    worker.addEventListener('message', ({ data }: MessageEvent<CopyAnswer>) => {
      const asked = waiting.get(data.id)
      waiting.delete(data.id)
      if ('error' in data) asked?.reject(new Error(data.error))
      else asked?.resolve(data.value)
    })
    worker.addEventListener('error', fail)
    worker.postMessage({ core: core() } satisfies CopyQuestion)
    return worker
  })
  let last = 0
  const ask = (name: keyof Copy) => async (...words: unknown[]) => {
    const worker = await thread
    const id = ++last
    return new Promise<unknown>((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      worker.postMessage({ id, ask: name, words } satisfies CopyQuestion)
    })
  }
  const names = ['checked', 'check', 'find', 'next', 'path', 'placesOf', 'rollback', 'spent', 'take'] as const satisfies readonly (keyof Copy)[]
  return {
    ...(Object.fromEntries(names.map((name) => [name, ask(name)])) as unknown as All),
    end() {
      void thread.then((worker) => worker.terminate(), () => {})
      fail()
    },
  }
}
