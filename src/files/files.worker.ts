/** The thread that seals, opens and hashes files. It works on the page's own file store, and lives as long as the page. */
import { device, memoryStore } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { coreInit } from '../core/index.ts'
import { state } from '../state/state.ts'
import { answer } from './engine/engine.ts'
import type { ThreadAnswer, ThreadRequest } from './thread.ts'

const thread = self as unknown as {
  onmessage: ((event: MessageEvent<ThreadRequest>) => void) | null
  postMessage(answer: ThreadAnswer): void
}
let started: Promise<unknown> | undefined

thread.onmessage = async ({ data }) => {
  if (!('op' in data)) {
    device.plug(memoryStore())
    device.set('zelna_idb_gen', data.generation)
    state.fileKey = data.key
    started = coreInit(data.mod ?? undefined)
    return
  }
  const { id } = data
  try {
    await started
    thread.postMessage({ id, value: await answer(data) })
  } catch (error) {
    thread.postMessage({ id, err: messageOf(error) })
  }
}
