/** Locking, passwords, duress and the wipe: what other folders may call. Its screens are in index.view.ts. */
export { finishPendingWipe } from './wipe.ts'
