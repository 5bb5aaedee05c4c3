/** Endless codes, shown and read. Loaded late. */
export { startOpticalImport } from './receive.view.ts'
export { beginOpticalExport, stopOpticalExport } from './show.view.ts'
