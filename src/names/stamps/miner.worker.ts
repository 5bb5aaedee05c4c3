/** The thread that searches numbers for stamps and makes the slow index of a name. It keeps its memory, which makes both quick. */
import { messageOf } from '../../base/errors.ts'
import { argon2idInPlace, coreInit } from '../../core/index.ts'
import { blind, search, type Blind, type Stamp, type Task } from '../../registry/index.ts'

export type WorkRequest = { id: number; core: WebAssembly.Module | null } & (
  | { op: 'search'; task: Task; from: number; runs: number }
  | { op: 'blind'; name: string }
)
export interface Searched {
  found?: Stamp
  next: number
  /** Costly tries, where they were not as many as asked for. */
  runs?: number
  ms: number
}
export type WorkAnswer = { id: number; value: Searched | Blind } | { id: number; err: string }

const thread = self as unknown as {
  onmessage: ((event: MessageEvent<WorkRequest>) => void) | null
  postMessage(answer: WorkAnswer): void
}
let started: Promise<unknown> | undefined

function answer(request: WorkRequest): Searched | Blind {
  if (request.op === 'blind') return blind(request.name, inPlace)
  const begun = performance.now()
  const { found, next } = search(request.task, request.from, request.runs)
  return { ...(found ? { found } : {}), next, ms: performance.now() - begun }
}

function inPlace(password: Uint8Array, salt: Uint8Array, memoryKiB: number, passes: number): Uint8Array {
  const key = argon2idInPlace(password, salt, memoryKiB, passes)
  if (!key) throw new Error('no memory for the index of a name')
  return key
}

thread.onmessage = async ({ data }) => {
  try {
    started ??= coreInit(data.core ?? undefined)
    await started
    thread.postMessage({ id: data.id, value: answer(data) })
  } catch (error) {
    thread.postMessage({ id: data.id, err: messageOf(error) })
  }
}
