/** The browser's side of saving, the writer role and the derivation thread: plugged in at the start. */
export { realPage, realWorker } from './page.view.ts'
