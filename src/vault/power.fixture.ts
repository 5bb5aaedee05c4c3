/** A device that loses its power after so many writes, and what its next start finds. */
import { device, type TextStore } from '../base/device.ts'
import { plugIndexedDB } from '../base/indexed.ts'
import { clearRun } from '../state/run.ts'
import { dropWeb } from './saving/copies.ts'
import { saveDrop } from './saving/pending.ts'
import { vaultSettle } from './saving/saving.ts'

const gone = (): never => {
  throw new DOMException('no power', 'AbortError')
}

/** Every transaction that writes asks first, and whoever deletes a store; one that may not is lost with all after it. */
const guarded = (disk: IDBFactory, mayWrite: () => boolean): IDBFactory => new Proxy(disk, {
  get(target, name) {
    if (name === 'deleteDatabase') return (store: string) => (mayWrite() ? target.deleteDatabase(store) : gone())
    if (name !== 'open') return Reflect.get(target, name)
    return (...args: [string, number]) => {
      const request = target.open(...args)
      request.addEventListener('success', () => {
        const db = request.result
        const transaction = db.transaction.bind(db)
        db.transaction = ((stores: string, mode: IDBTransactionMode) => (mode === 'readwrite' && !mayWrite() ? gone() : transaction(stores, mode))) as typeof db.transaction
      })
      return request
    }
  },
})

/** Does the work and starts anew. True: the power went before it had written all. What writes elsewhere asks `mayWrite` itself. */
export async function cutAfter(writes: number, disk: IDBFactory, settings: TextStore, work: (mayWrite: () => boolean) => Promise<unknown>): Promise<boolean> {
  let left = writes
  let cut = false
  const mayWrite = (): boolean => left-- > 0 || !(cut = true)
  plugIndexedDB(guarded(disk, mayWrite))
  device.plug(Object.assign(Object.create(settings) as TextStore, {
    setItem: (key: string, value: string) => void (mayWrite() && settings.setItem(key, value)),
    removeItem: (key: string) => void (mayWrite() && settings.removeItem(key)),
  }))
  await work(mayWrite).catch(() => {})

  // The page is dead: what it still meant to write must not be written when the power is back.
  await vaultSettle()
  saveDrop()
  dropWeb()
  clearRun()
  plugIndexedDB(disk)
  device.plug(settings)
  return cut
}
