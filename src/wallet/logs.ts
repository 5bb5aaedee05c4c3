/** The logs of money, as this device holds them: proven, and kept on a thread of their own. */
import type { Copy } from './account/copy.ts'

export type { FoundNote, Point, Wanted } from './account/copy.ts'

type Later<F> = F extends (...args: infer A) => infer R ? (...args: A) => Promise<R> : never

/** What an account asks of them. */
export type Logs = { [K in 'find' | 'path' | 'placeOf' | 'spent']: Later<Copy[K]> }
