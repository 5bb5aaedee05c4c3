/** What a person would do with the paper clip and a press on a file, for pages that run from their sources. */
import { sha256Begin, sha256Finish, sha256Update } from '../../src/core/binding.ts'
import { fetchFile, fileState, prepareFile, sendFile } from '../../src/files/index.ts'
import { hex } from '../../src/base/bytes.ts'
import { state } from '../../src/state/state.ts'
import type { Message } from '../../src/state/types.ts'
import { blobFromStored } from '../../src/store/index.ts'

const PART = 2 ** 20
const tasks: number[] = []
new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration))).observe({ type: 'longtask' })

const friend = (): string => Object.keys(state.contacts).find((key) => key !== 'saved')!
const fileMessage = (): Message | undefined => state.contacts[friend()]?.messages.find(({ file }) => file)

async function digest(blob: Blob): Promise<string> {
  const hash = sha256Begin()
  for (let at = 0; at < blob.size; at += PART) sha256Update(hash, new Uint8Array(await blob.slice(at, at + PART).arrayBuffer()))
  return hex(sha256Finish(hash))
}

const tools = {
  /** Sends noise of so many MiB, and gives its digest. */
  async send(size: number): Promise<string> {
    const parts = Array.from({ length: size }, () => {
      const part = new Uint8Array(PART)
      for (let at = 0; at < PART; at += 65_536) crypto.getRandomValues(part.subarray(at, at + 65_536))
      return new Blob([part])
    })
    const file = new File(parts, 'film.bin')
    const prepared = await prepareFile(file)
    if (typeof prepared === 'string' || 'why' in prepared) throw new Error('not prepared')
    const whole = await digest(file)
    tasks.length = 0
    if (!(await sendFile(friend(), prepared))) throw new Error('not sent')
    return whole
  },
  /** What the chat says of its file; nothing while there is none. */
  state: () => {
    const m = fileMessage()
    return m && fileState(m)
  },
  fetch(): void {
    tasks.length = 0
    void fetchFile(fileMessage()!)
  },
  async digest(): Promise<string> {
    const { id, chunks } = fileMessage()!.file!
    return digest((await blobFromStored(id!, chunks))!)
  },
  /** The longest task of the page since its file began to move, in ms; 0 when none was longer than 50. */
  longest: () => Math.max(0, ...tasks),
}
export type FileTools = typeof tools
Object.assign(window, { files: tools })
