/** Photos on their way out: what counts as one, and where a batch goes. The editor itself is in index.view.ts. */
export { isPhoto } from './kind.ts'
export type { PhotoEditor } from './batch.ts'
