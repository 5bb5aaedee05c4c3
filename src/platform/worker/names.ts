/** What the page and its service worker agree on. A worker may be older or newer than the page: change nothing that is here. */

/** Served from the root, or it could not answer for the whole site. */
export const WORKER_FILE = '/zelna-sw.js'
/** The page, its files, and the record of the newest signed release. */
export const SHELL_CACHE = 'zelna-shell-v1'
export const RELEASE_STATE = '/zelna-release-state'
/** The words of a notice, in the language that was chosen last. */
export const NOTICE_WORDS = '/zelna-notice'
export const EXPORT_PATH = '/__zelna-export/'

export const MANIFEST_FILE = '/release.json'
export const SIGNATURE_FILE = '/release.sig'

/** From the page to the worker. */
export type ToWorker =
  | 'skipWaiting'
  /** Fetch the newest page and all its files anew. The port hears `true` once they are kept, or `false`. */
  | { t: 'renew' }
  | { t: 'export-begin'; token: string; filename: string }
  /** The port hears "gone" from a worker that knows nothing of it. */
  | { t: 'export-ask'; token: string }
  /** A worker that hears nothing for half a minute is stopped, also while it passes on a download. */
  | { t: 'awake' }

/** From the worker to its pages. */
export type ToPage = { t: 'stay-awake' } | { t: 'notice-click' }

/** Of notices of messages: all of them stand in one place. */
export const MESSAGE_TAG = 'zelna'
/** Of notices that the wallet shows. */
export const MONEY_TAG = 'zelna-wallet'
