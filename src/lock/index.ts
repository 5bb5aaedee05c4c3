/** Locking, passwords, duress and the wipe: what other folders may call. Its screens are in index.view.ts. */
export { plugLock, type AlertEngine, type LockPorts } from './ports.ts'
export { _relock, armAutoLock, autoLockCfg, LOCK_OFF, LOCK_ON_HIDE, lockBusy, lockNow, resetIdleTimer, setAutoLockCfg } from './relock.ts'
export { setDevicePassword } from './passwords.ts'
export { hasPanic, isMainPassword, isPanicPassword } from './panic.ts'
export { warnOfOldPictures } from './pictures/old.ts'
export { clearSos, loadSos, sosRebindNet, sosReseal } from './sos/record.ts'
export { startSos } from './sos/refresh.ts'
export { wipeLeftovers, wipeLocalData } from './wipe.ts'
