/** What a distress alert and the wipe behind it need of the phone's engine. */
import { withTimeout } from '../../base/time.ts'
import type { AlertEngine } from '../../lock/index.ts'
import { effectiveYggRelays, yggBaked, yggOverlaySpecs, yggTableEntries } from '../../transport/index.ts'
import { nativeSetCfg, nativeSetSecret } from './config.ts'

const SCRUB_MS = 2000

export const alertEngine: AlertEngine = {
  overlayTable: effectiveYggRelays,
  overlayRelays: (table) => yggOverlaySpecs(yggTableEntries(table ?? yggBaked()), true),
  allow: async () => {},
  /** It outlives the page, and would go on to know a proxy and its login. */
  scrub: () => withTimeout(
    Promise.all([nativeSetSecret(''), nativeSetCfg({ mode: 'standard', yggEnabled: true, yggOnly: false, proxy: { type: 'none' } })]), SCRUB_MS,
  ),
}
