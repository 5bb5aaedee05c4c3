/** The answer of the last request: null where the browser has no such thing, or none was made. */
export let _storagePersisted: boolean | null = null

/**
 * Asks the browser not to throw this client's storage away when the disk gets full. Some forget their consent between
 * visits, and give it more readily after a press.
 */
export async function ensurePersistentStorage(): Promise<boolean | null> {
  const storage = globalThis.navigator?.storage
  if (typeof storage?.persist !== 'function') return (_storagePersisted = null)
  const no = () => false
  _storagePersisted = (await storage.persisted?.().catch(no)) || (await storage.persist().catch(no))
  return _storagePersisted
}
