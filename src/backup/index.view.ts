/** The way to a copy of the account, and back. What makes and reads one is loaded late. */
export { exportAccount, tellLastImport } from './late.view.ts'
export { openTransfer, wireBackup } from './wire.view.ts'
