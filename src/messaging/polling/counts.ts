/** What polling has asked and got, for the diagnostics. */
export const pollStats = {
  /** Requests, and which of them asked for strangers, rode the largest class, or drained a transfer. */
  req: 0, str: 0, lane: 0, bulk: 0, v2: 0,
  /** Slots whose frame waits because it is too big, or had no room left. */
  held: 0, deferred: 0,
  piece: 0, pieceReq: 0, rebuilt: 0,
  ticks: 0, busy: 0,
  ms: 0, msBuild: 0, msNet: 0,
}
