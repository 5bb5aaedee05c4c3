/** The thread that holds the logs of money: one question at a time, in the words of `Copy`. */
import { messageOf } from '../base/errors.ts'
import { coreInit } from '../core/index.ts'
import { Copy } from './account/copy.ts'

/** The core's compiled code comes first; everything else is a question. */
export type CopyQuestion = { core?: WebAssembly.Module } | { id: number; ask: keyof Copy; words: unknown[] }
export type CopyAnswer = { id: number; value: unknown } | { id: number; error: string }

const copy = new Copy()
let begun: Promise<unknown> = Promise.resolve()

self.addEventListener('message', ({ data }: MessageEvent<CopyQuestion>) => {
  if (!('id' in data)) {
    begun = coreInit(data.core)
    return
  }
  const { id, ask, words } = data
  void begun.then(() => {
    try {
      const member = copy[ask] as unknown
      const value = typeof member === 'function' ? (member as (...words: unknown[]) => unknown).apply(copy, words) : member
      self.postMessage({ id, value } satisfies CopyAnswer)
    } catch (error) {
      self.postMessage({ id, error: messageOf(error) } satisfies CopyAnswer)
    }
  })
})
