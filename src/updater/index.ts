/** What a shell plugs in: its own updater. The rest is loaded with index.view.ts. */
export { plugUpdater, type NupNative } from './native.ts'
