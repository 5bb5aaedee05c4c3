import { signal } from '../base/signal.ts'

/** The key of a video whose tile shows something else now. */
export const tileChanged = signal<string>()
