/** The account leaves this device, and comes to another one: what other folders may call. */
export type { BackupSink } from './container/write.ts'
export { plugBackup, type BackupScreens, type PasswordQuestion } from './ports.ts'

// The account's text, and its text under a password
export { exportInner } from './account/inner.ts'
export { bkSealRecord, buildTransferBundle, sealBundleWithPassword, type SealedAccount } from './account/seal.ts'
export { transferPassword } from './account/password.ts'

// It comes to this device
export { importAccount, loadAccountBundle } from './importing/bundle.ts'
export { bkAdopt, type Adopted, type AdoptOptions } from './importing/adopt.ts'
export { recordPutBack } from './account/put-back.ts'
