/** What an operator may set, with the values that hold when nothing is set. */

export interface Limits {
  /** Requests of one connection; a client keeps to 40 fetches or 50 release chunks a second. */
  requestsPerSecond: number
  connectionsPerAddress: number
  handshakesPerMinute: number
  /** Each fetch of a bundle uses up one of somebody's one-time keys. */
  bundleFetchesPerHour: number
}
