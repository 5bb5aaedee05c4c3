/** Encodes what is spoken and decodes what is heard, so that neither holds up the page. */
import { messageOf } from '../../base/errors.ts'
import { NoteWriter, readNote, type Note } from './note.ts'
import { startOpus } from '../../base/opus.ts'

/** In this order: the code, then runs of samples and what ends them, and files to read at any time. */
export type CodecOrder =
  | { id: number; code: WebAssembly.Module }
  | { run: Float32Array }
  | { id: number; end: 'keep' | 'drop' }
  | { id: number; file: Uint8Array; mostSeconds: number }
export type CodecAnswer = { id: number; value: Note | Float32Array | undefined } | { id: number; err: string }

const thread = self as unknown as {
  onmessage: ((event: MessageEvent<CodecOrder>) => void) | null
  postMessage(answer: CodecAnswer): void
}
let opus: ReturnType<typeof startOpus>
let note: NoteWriter | undefined
let before = Promise.resolve()

thread.onmessage = ({ data }) => {
  before = before.then(() => obey(data)).catch((error: unknown) => {
    if ('id' in data) thread.postMessage({ id: data.id, err: messageOf(error) })
  })
}

async function obey(order: CodecOrder): Promise<void> {
  if ('code' in order) {
    opus = startOpus(order.code)
    await opus
    thread.postMessage({ id: order.id, value: undefined })
  } else if ('run' in order) {
    note ??= new NoteWriter(await opus)
    note.add(order.run)
  } else if ('end' in order) {
    const ended = note
    note = undefined
    const made = ended?.finish()
    thread.postMessage({ id: order.id, value: order.end === 'keep' ? made : undefined })
  } else {
    thread.postMessage({ id: order.id, value: readNote(await opus, order.file, order.mostSeconds) })
  }
}
