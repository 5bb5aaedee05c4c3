import type { Limits } from './config.ts'
import type { Links } from './links/links.ts'
import type { Store } from './store.ts'
import type { Wake } from './wake.ts'

/** What every part of a relay works with. */
export interface Setting {
  /** The public half of the static key: what requests are bound to. */
  relayKey: Uint8Array
  limits: Limits
  clock: () => number
  /** Uniform in [0, 1). */
  chance: () => number
  /** Secret and new at each start. */
  seed: number
  /** Prekeys, by account. */
  accounts: Store
  /**
   * Queues and mailboxes, in a store of their own: in one with the accounts, neighbours in the log of writes would tell
   * whose queue is whose.
   */
  mail: Store
  /** Folder of the bytes of files. */
  chunks: string
  /** Channels. */
  feeds: Store
  /** What lies under names of the registry: records, and requests of strangers. */
  names: Store
  links: Links
  /** Somebody has new mail whose client may be closed. */
  wake: Wake
  /** A new envelope lies in its box, and somebody's phone may listen to it. */
  ring: (envelope: Uint8Array) => void
  /** So often it happened, says the log. No id, key or address may stand in it. */
  count: (what: string) => void
}
