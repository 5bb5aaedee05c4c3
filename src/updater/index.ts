/** What a shell plugs in: its own updater. The rest is loaded with index.view.ts. */
export { nupActive, plugUpdater, type NupNative } from './native.ts'
export { nupLine } from './figures.ts'
