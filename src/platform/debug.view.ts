/** The look at the signed release, and its warnings, on demand. */
import { inShell } from './shell.ts'
import { releaseMismatchWarn, releaseUnverifiedWarn, verifyReleaseManifestPage } from './updates/banner.view.ts'
import { purgeSwCaches } from './updates/update.ts'

export const driven = {
  async relCheck(again = false): Promise<void> {
    if (!inShell()) await verifyReleaseManifestPage(again)
  },
  relWarn(kind?: string): void {
    if (kind === 'mismatch') releaseMismatchWarn(['/index.html'])
    else releaseUnverifiedWarn('missing')
  },
  swPurge: purgeSwCaches,
}
