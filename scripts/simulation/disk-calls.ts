/**
 * What the client asks of an indexed store, each with what was answered. The simulated disk, the stand-in of unit tests and a real
 * browser have to agree. It runs in a page as well, and so it takes nothing from outside but its arguments.
 */
export async function diskCalls(indexedDB: IDBFactory, range: typeof IDBKeyRange): Promise<Record<string, unknown>> {
  const said: Record<string, unknown> = {}
  let made = 0
  const open = (name: string): Promise<IDBDatabase> => new Promise((resolve, reject) => {
    const request = indexedDB.open(name, 1)
    request.onupgradeneeded = () => {
      made++
      request.result.createObjectStore('rows')
    }
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error!)
  })
  const base = await open('calls')
  const run = <T>(mode: IDBTransactionMode, work: (store: IDBObjectStore, give: (value: T) => void) => void, strict = false): Promise<T | undefined> =>
    new Promise((resolve, reject) => {
      let given: T | undefined
      const transaction = base.transaction('rows', mode, strict ? { durability: 'strict' } : {})
      transaction.oncomplete = () => resolve(given)
      transaction.onabort = () => reject(transaction.error!)
      work(transaction.objectStore('rows'), (value) => (given = value))
    })
  const asked = <T>(ask: (store: IDBObjectStore) => IDBRequest<T>): Promise<T | undefined> => run<T>('readonly', (store, give) => {
    const request = ask(store)
    request.onsuccess = () => give(request.result)
  })
  const names = (): Promise<IDBValidKey[] | undefined> => asked((store) => store.getAllKeys())
  const walked = (ask: (store: IDBObjectStore) => IDBRequest<IDBCursor | null> | IDBRequest<IDBCursorWithValue | null>, each?: (cursor: IDBCursor, store: IDBObjectStore) => void): Promise<unknown> =>
    run<unknown[]>('readwrite', (store, give) => {
      const seen: unknown[] = []
      const request = ask(store)
      request.onsuccess = () => {
        const { result } = request
        if (!result) return give(seen)
        seen.push('value' in result ? [result.key, (result as IDBCursorWithValue).value] : result.key)
        each?.(result, store)
        result.continue()
      }
    })
  const raised = (work: () => unknown): string => {
    try {
      work()
      return 'nothing'
    } catch (error) {
      return (error as Error).name
    }
  }

  // Writing and reading
  const kept = { list: [1, 2], bytes: Uint8Array.of(1, 2, 3) }
  await run('readwrite', (store) => {
    store.put(kept, 'a/2')
    kept.list.push(3)
    for (const name of ['b', 'a/10', 'a/1', 'a/\uffff', 'c', 'Ä']) store.put(name, name)
  }, true)
  said['a value is a copy of what was put'] = await asked((store) => store.get('a/2'))
  const got = (await asked((store) => store.get('a/2'))) as typeof kept
  got.list.length = 0
  said['what was read can be changed without a trace'] = ((await asked((store) => store.get('a/2'))) as typeof kept).list
  said['a missing value'] = (await asked((store) => store.get('none'))) === undefined
  said['the order of names'] = await names()

  // Ranges
  const ranges: Record<string, IDBKeyRange> = {
    prefix: range.bound('a/', 'a/\uffff'), 'half open': range.bound('a/1', 'a/2', false, true), 'from behind one': range.lowerBound('a/10', true),
    'up to one': range.upperBound('a/2'), 'up to before one': range.upperBound('a/2', true), nothing: range.bound('x', 'y'),
  }
  for (const [name, one] of Object.entries(ranges)) {
    said[`range: ${name}`] = [await asked((store) => store.getAllKeys(one)), await asked((store) => store.count(one)), await asked((store) => store.getAllKeys(one, 2))]
  }
  said['values of a range'] = await asked((store) => store.getAll(range.bound('b', 'c')))
  said['how many'] = await asked((store) => store.count())

  // Cursors
  said['a cursor'] = await walked((store) => store.openCursor(range.lowerBound('b')))
  said['a cursor over names'] = await walked((store) => store.openKeyCursor())
  said['a cursor from the end'] = await walked((store) => store.openKeyCursor(range.bound('a/', 'a/\uffff'), 'prev'))
  said['a cursor over nothing'] = await walked((store) => store.openCursor(range.only('none')))
  said['what is written ahead of a cursor'] = await walked((store) => store.openKeyCursor(range.lowerBound('b')), ({ key }, store) => {
    if (key === 'b') store.put('new', 'bb')
    if (key === 'bb') store.delete('c')
  })

  // Deleting
  await run('readwrite', (store) => {
    store.delete('bb')
    store.delete('none')
    store.delete(range.bound('a/', 'a/1\uffff'))
  })
  said['what a deleted range leaves'] = await names()

  // Transactions
  const order: string[] = []
  await Promise.all([
    run('readwrite', (store) => {
      const request = store.get('b')
      request.onsuccess = () => {
        order.push('first')
        store.put('later', 'b').onsuccess = () => order.push('first again')
      }
    }),
    run('readwrite', (store) => {
      const request = store.get('b')
      request.onsuccess = () => order.push(`second finds ${request.result}`)
    }),
  ])
  said['two that write'] = order
  said['its own write'] = await run<unknown>('readwrite', (store, give) => {
    store.put('mine', 'own')
    const request = store.get('own')
    request.onsuccess = () => give(request.result)
  })
  let over: IDBObjectStore | undefined
  await run('readonly', (store) => void (over = store))
  said['asked after the end'] = raised(() => over!.get('b'))
  said['written while reading'] = await run<string>('readonly', (store, give) => give(raised(() => store.put('x', 'x'))))
  said['an unknown store'] = raised(() => base.transaction('none'))
  await run('readwrite', (store) => void store.clear())
  said['after clearing'] = await names()

  // Databases
  const other = await open('calls')
  said['made once'] = made
  let isTold = 0
  base.onversionchange = other.onversionchange = () => void isTold++
  let isGone = false
  const deleted = new Promise<void>((resolve) => {
    const request = indexedDB.deleteDatabase('calls')
    request.onsuccess = () => {
      isGone = true
      resolve()
    }
  })
  await new Promise((done) => { setTimeout(done, 100) })
  said['whoever holds it open is told, and has it'] = [isTold, isGone]
  base.close()
  other.close()
  await deleted
  ;(await open('calls')).close()
  said['made anew'] = made
  await new Promise<void>((resolve) => { indexedDB.deleteDatabase('calls').onsuccess = () => resolve() })
  return said
}
