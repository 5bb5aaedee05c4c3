/**
 * The account leaves this device, and comes to another one. account/ says what leaves, container/ writes it into a file and reads
 * it back, importing/ puts it in the place of the account that is here, and move/ takes it from screen to camera.
 */
export type { BackupSink } from './container/write.ts'
export { plugBackup } from './ports.ts'
export { accountTravels } from './travelling.ts'
