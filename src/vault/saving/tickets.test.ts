import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { run } from '../../state/run.ts'
import type { FileAnswer, StoredCopy, VaultFile } from './file.ts'
import { WriteQueue } from './tickets.ts'

/** A durable store whose every answer the test gives. */
class SlowFile implements VaultFile {
  writes: { copy: StoredCopy; answer(result: FileAnswer<number>): void }[] = []
  cleared = 0
  read = async () => ({ ok: true, r: null }) as const
  write = (copy: StoredCopy) => new Promise<FileAnswer<number>>((answer) => this.writes.push({ copy, answer }))
  clear = async () => ++this.cleared > 0
  swept = async () => true
  async land(at: number): Promise<void> {
    this.writes[at]!.answer({ ok: true, r: this.writes[at]!.copy.ver })
    await vi.advanceTimersByTimeAsync(0)
  }
  async refuse(at: number, code: 'io' | 'too-large' = 'io'): Promise<void> {
    this.writes[at]!.answer({ ok: false, code })
    await vi.advanceTimersByTimeAsync(0)
  }
}
const copy = (ver: number): StoredCopy => ({ lineage: 'l', ver, data: `record ${ver}` })

let file: SlowFile
let queue: WriteQueue
let log: string[]
beforeEach(() => {
  vi.useFakeTimers()
  run.saveWedged = false
  file = new SlowFile()
  queue = new WriteQueue(file, Date.now)
  log = []
  queue.watch = {
    landed: ({ ver }, tags, clean) => log.push(`landed ${ver} ${tags.join()}${clean ? '' : ' unclean'}`),
    refused: (code, tags) => log.push(`refused ${code} ${tags.join()}`),
    hung: () => log.push('hung'),
  }
})
afterEach(() => void vi.useRealTimers())
const write = (ver: number, ...land: string[]) => queue.write(copy(ver), land.map((name) => () => log.push(name)), [`t${ver}`])

describe('the queue before the durable copy', () => {
  it('writes the first and the newest of a burst, and lets one answer prove them all', async () => {
    write(1, 'after 1')
    write(2, 'after 2')
    write(3)
    const second = queue.durable(2)
    await file.land(0)
    expect(file.writes.map((job) => job.copy.ver)).toEqual([1, 3])
    await file.land(1)
    expect(await second).toBe(true)
    expect(log).toEqual(['landed 1 t1', 'after 1', 'landed 3 t2,t3', 'after 2'])
    expect(queue.inFlight).toBe(false)
  })

  it('voids what waited behind a refused write, and never loses what should follow a landed one', async () => {
    write(1, 'after 1')
    write(2, 'after 2')
    const answers = Promise.all([queue.durable(1), queue.durable(2)])
    await file.refuse(0)
    expect(await answers).toEqual([false, false])
    expect(file.writes).toHaveLength(1)
    write(3)
    await file.land(1)
    expect(log).toEqual(['refused io t1,t2', 'landed 3 t3', 'after 1', 'after 2'])
  })

  it('trusts nothing while a write hangs, and takes its late answer', async () => {
    write(1)
    const answer = queue.durable()
    await vi.advanceTimersByTimeAsync(10_000)
    expect(await answer).toBe(false)
    expect(log).toEqual(['hung'])
    await file.land(0)
    expect(await queue.durable()).toBe(true)
  })

  it('a save made by what follows a landing overtakes the one that waited', async () => {
    queue.write(copy(1), [() => write(3)], [])
    write(2)
    await file.land(0)
    expect(file.writes.map((job) => job.copy.ver)).toEqual([1, 3])
  })

  it('lets a page that goes, and a wipe, wait for no thread that still seals', async () => {
    let seal!: (data: string) => void
    const sealing = (ver: number) => queue.write(
      { ...copy(ver), data: () => new Promise((resolve) => (seal = resolve)) }, [() => log.push(`after ${ver}`)], [`t${ver}`],
    )
    sealing(1)
    sealing(2)
    write(3)
    expect(file.writes.map((job) => job.copy.ver)).toEqual([3])
    await file.land(0)
    expect(log).toEqual(['landed 3 t1,t2,t3', 'after 1', 'after 2'])
    sealing(4)
    expect(await queue.clear()).toBe(true)
    seal('late')
    await vi.advanceTimersByTimeAsync(10_000)
    expect([file.writes.length, queue.inFlight, log.length]).toEqual([1, false, 3])
  })

  it('seals of a burst only the first and the newest record', async () => {
    const sealed: number[] = []
    const sealing = (ver: number) => queue.write({ ...copy(ver), data: async () => `sealed ${sealed.push(ver)}` }, [], [])
    for (const ver of [1, 2, 3, 4]) sealing(ver)
    await vi.advanceTimersByTimeAsync(0)
    await file.land(0)
    await vi.advanceTimersByTimeAsync(0)
    await file.land(1)
    expect([sealed, await queue.durable()]).toEqual([[1, 4], true])
  })

  it('writes what a page that goes has at hand at once, since a record sealed by a thread may end with it', async () => {
    queue.write({ ...copy(1), data: async () => 'sealed elsewhere' }, [() => log.push('after 1')], [])
    await vi.advanceTimersByTimeAsync(0)
    expect([file.writes.length, queue.needsPage]).toEqual([1, true])
    write(2)
    expect([file.writes.length, queue.needsPage]).toEqual([2, false])
    await file.land(0)
    expect(log).toEqual([])
    await file.land(1)
    expect([log.at(-1), await queue.durable()]).toEqual(['after 1', true])
  })

  it('gives a shell one record after the other, also when the page goes: two at once would expect the same version', async () => {
    Object.assign(file, { alone: true })
    queue.write({ ...copy(1), data: async () => 'sealed elsewhere' }, [], [])
    await vi.advanceTimersByTimeAsync(0)
    write(2)
    expect(file.writes.length).toBe(1)
    await file.land(0)
    expect(file.writes.map((job) => job.copy.ver)).toEqual([1, 2])
  })

  it('takes nothing for safe that was issued before a save failed without a record', async () => {
    write(1)
    queue.fail()
    await file.land(0)
    write(2)
    await file.land(1)
    expect(log).toEqual(['landed 1 t1 unclean', 'landed 2 t2'])
  })

  it('lets nothing land after a clear', async () => {
    write(1)
    write(2)
    const cleared = queue.clear()
    write(3)
    expect(file.cleared).toBe(0)
    await file.land(0)
    expect(await cleared).toBe(true)
    expect(file.writes).toHaveLength(1)
    expect(await queue.durable(3)).toBe(false)
    void queue.clear()
    expect(await queue.settle()).toBe(true)
  })
})
