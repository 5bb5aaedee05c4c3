/** The threads that work for names. They start with the first work and end a while after the last. */
import { sleep } from '../../base/time.ts'
import { _wasmMod, sriWorkerUrl } from '../../base/verified.ts'
import workerFile from './miner.worker.ts?worker&url'
import { nativeThread } from './native.ts'
import type { Searched, WorkAnswer, WorkRequest } from './miner.worker.ts'
import { blind, search, type Blind, type Task } from '../../registry/index.ts'

/** One thread answers one question at a time. */
export interface Thread {
  search(task: Task, from: number, runs: number): Promise<Searched>
  blind(name: string): Promise<Blind>
  end(): void
}

type Asked = { op: 'search'; task: Task; from: number; runs: number } | { op: 'blind'; name: string }

/** The shell's own where it has one. Fails where none can run here. */
export const startThread = async (): Promise<Thread> => (await nativeThread(startWorker)) ?? startWorker()

async function startWorker(): Promise<Thread> {
  const worker = new Worker(await sriWorkerUrl(workerFile), { type: 'module' })
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  let lastId = 0
  const end = (): void => {
    worker.terminate()
    for (const { reject } of waiting.values()) reject(new Error('the thread ended'))
    waiting.clear()
  }
  worker.onerror = end
  worker.onmessage = ({ data }: MessageEvent<WorkAnswer>) => {
    const asked = waiting.get(data.id)
    waiting.delete(data.id)
    if ('err' in data) asked?.reject(new Error(data.err))
    else asked?.resolve(data.value)
  }
  const ask = (asked: Asked): Promise<never> => new Promise((resolve, reject) => {
    const id = ++lastId
    waiting.set(id, { resolve: resolve as (value: unknown) => void, reject })
    const request: WorkRequest = { id, core: _wasmMod, ...asked }
    worker.postMessage(request)
  })
  return {
    search: (task, from, runs) => ask({ op: 'search', task, from, runs }),
    blind: (name) => ask({ op: 'blind', name }),
    end,
  }
}

const TURN_MS = 16

/** Where no thread runs: one costly try for each turn of the page, so that it goes on answering. */
export const pageThread: Thread = {
  async search(task, from) {
    await sleep(TURN_MS)
    const begun = performance.now()
    const { found, next } = search(task, from, 1)
    return { ...(found ? { found } : {}), next, ms: performance.now() - begun }
  },
  blind: async (name) => blind(name),
  end() {},
}
