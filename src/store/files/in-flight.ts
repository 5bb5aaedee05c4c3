/** What is being written before anything names it. It lives in this page's memory only: a reload gives it up. */

/**
 * Ids and their numbers of pieces. Everything stored here enters by itself; it leaves once the collector has seen its owner,
 * or with the file.
 */
export const activeDownloads = new Map<string, number>()

/** Above 0 while an import puts files back: nobody can tell then what is missing. */
export const restoring = { _blobRestoring: 0 }
