export { showDurabilityBanner, watchInstall } from './install/banners.view.ts'
export { showInstallGate } from './install/gate.view.ts'
export { canStream, streamToDisk } from './worker/export.view.ts'
export { onOpenUpdate, openUpdate, watchReleases } from './updates/sheet.view.ts'
