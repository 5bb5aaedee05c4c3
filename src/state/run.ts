/**
 * Latches and counters of this one page: what may start now, and what is in flight. Nothing of it is saved, and loading
 * a record leaves it alone. Each field names who moves it; everybody may read.
 */
const idle = () => ({
  /** The inner state is loaded, or a new account made (boot). An instance at the unlock screen owns nothing. */
  _stateLoaded: false,
  /** Set before a lock, a wipe or a reload: nothing is written any more (lock, vault). */
  locking: false,
  /** This instance wiped its data; only a reload ends it (lock, vault). */
  _wiped: false,

  /** The last write failed or is unproven: nothing seals, deposits or fetches until a save lands (vault; callers whose write-ahead failed). */
  saveWedged: false,
  /** Fetched envelopes, gone from their relay, that no record holds yet (messaging sets, vault clears). */
  _spoolDirty: false,
  /** Envelope handlers running: no timer writes a half-applied envelope (messaging). */
  _envBusy: 0,
  /** The last record of the run is written: no fetch that deletes on a relay starts any more (lock, platform). */
  _fetchFrozen: false,

  /** No relay answers, and the person is told: what was last heard of others is no longer news (ui). */
  cutOff: false,

  /** Another tab gets the writer role as soon as what is in flight has ended: nothing new starts (vault). */
  _yieldPending: false,
  /** An imported account replaces the live one (backup). */
  _adopting: false,
  /** The record that was loaded counts as an old copy already (app). */
  heardOld: false,
  /** An update hands the application over to its installer: no ratchet advances (platform). */
  nupInstalling: false,

  // In flight: whoever started it must also save how it ended, so the writer role stays here meanwhile.
  pollingSess: false,
  pollingQueues: false,
  pollingId: false,
  draining: false,
  flushing: false,
  /** Sends, group fan-outs and presence batches that may advance a ratchet. */
  _sendsInFlight: 0,
  /** Group fan-outs whose sealed legs are not saved yet: no sealed frame may be deposited. */
  _batchSealing: 0,
  _chFlushing: 0,
})

export type Run = ReturnType<typeof idle>
export const run: Run = idle()

/** For tests: a page that has just been loaded. */
export function clearRun(): void {
  Object.assign(run, idle())
}
