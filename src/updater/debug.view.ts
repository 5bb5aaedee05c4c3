/** Where the updater of a shell stands; in a driven browser also its steps, one by one. */
import { driven as isDriven } from '../base/driven.ts'
import { nupPollVersion, relays } from '../net/index.ts'
import { nupRate } from './download/job.ts'
import { nupStartDownload } from './download/pump.ts'
import { nupActive, nupNative } from './native.ts'
import { nupCandidates, nupCheckNow } from './offer.ts'
import { nupAutoAllowed, nupNetOk } from './policy.ts'
import { nup, nupEmit } from './state.ts'

/**
 * These act on the running updater, unlike the snapshot fields they are spread among.
 */
const steps = {
  check: nupCheckNow,
  start: nupStartDownload,
  gates: () => ({ auto: nupAutoAllowed(nup.descriptor), net: nupNetOk(nup.descriptor, false) }),
  // Asks all relays at once; one poll that rejects makes the whole step reject.
  poll: () => Promise.all(relays.map(nupPollVersion)),
  status: () => nupNative.status(),
  // Only the shell is told: `nup.job` and the descriptor stay as they are.
  clear: () => nupNative.clear(),
  set(fields: Partial<typeof nup>): void {
    // Writes straight into the shared state without any check, then announces it as an ordinary
    // change would be.
    Object.assign(nup, fields)
    nupEmit()
  },
}

export const open = {
  nup() {
    const { state, job } = nup
    // Deep copies, because these three are objects: whoever changes the answer must not change
    // what the updater goes by. Of the job only chosen fields are handed out below.
    const { floor, descriptor, progress } = structuredClone({ floor: nup.floor, descriptor: nup.descriptor, progress: nup.progress })
    return {
      platform: nupNative.platform, active: nupActive(), state, floor, descriptor, progress,
      relays: relays.map(({ url, relVer: v }) => ({
        url, version: v?.ver ?? null, id: v?.rel_id ?? '', seq: v?.rel_seq ?? 0, epoch: v?.rel_epoch ?? 0, cap: !!v?.cap_release, build: v?.build ?? '',
      })),
      candidates: nupCandidates().map(({ url }) => url),
      job: job && {
        got: job.got, total: job.total, state: job.state, fly: job.fly, stop: job.stop, paused: job.paused, rate: nupRate(),
        lines: [...job.lines].map(([url, { win, inflight, banned, lacking }]) => ({ url, win, inflight, banned, lacking })),
      },
      ...(isDriven && steps),
    }
  },
}
