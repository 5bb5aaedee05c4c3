/** Why a question of names came to nothing. What a person reads follows from the code, by one table. */
const REASON = {
  /** No entry answered. */
  offline: 'noEntry',
  /** Nobody to ask apart from the entry. */
  relays: 'noNet',
  /** This relay did not answer; another may. */
  retry: 'noNet',
  busy: 'netBusy',
  /** The entry wants more work than a page does for one question. */
  work: 'netBusy',
  /** Blocks seem to come from the future: the device's clock is behind. */
  clock: 'clock',
  /** What is newest lies too far back. */
  stale: 'noBlocks',
  unsupported: 'unsupported',
  /** The entry broke a rule. */
  hostile: 'relayBad',
  /** An answer proves nothing. */
  bad: 'relayBad',
  /** This page may not ask just now. */
  policy: 'policy',
} as const
export type TroubleCode = keyof typeof REASON

export class Trouble extends Error {
  override name = 'Trouble'
  readonly code: TroubleCode
  readonly detail: string
  /** The entry's own doing, not that of a relay behind it. */
  readonly isEntrys: boolean

  constructor(code: TroubleCode, detail = '', isEntrys = false) {
    super(REASON[code])
    this.code = code
    this.detail = detail
    this.isEntrys = isEntrys
  }
}
