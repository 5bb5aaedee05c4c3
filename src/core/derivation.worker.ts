/**
 * The thread that derives keys from typed texts, searches proofs of work and seals megabytes, so that the page never freezes.
 * One request, one answer, in the order in which they came. After an answer it holds the started core, and of the record that it
 * sealed last the pieces: a save brings what changed.
 */
import { wipeBytes } from '../base/bytes.ts'
import { messageOf } from '../base/errors.ts'
import { Listener, withWhole, type Retold } from '../base/pieces.ts'
import { mail2_grind_hold_bits } from './mail-holds.ts'
import { argon2_derive, argon2_derive_ex, deriveInPlace, psk_key, seal_local } from './local.ts'
import { coreInit } from './start.ts'
import { work_grind } from './work-grind.ts'

export type DerivationRequest = { id: number; mod?: WebAssembly.Module | null } & (
  | { op: 'argon2'; pw: string; salt: Uint8Array }
  | { op: 'argon2ex'; pw: string; salt: Uint8Array; m: number; t: number; p: number }
  | { op: 'psk'; pw: string; aSign: Uint8Array; bSign: Uint8Array }
  | { op: 'hold'; mb: Uint8Array; until: number; bits: number; start: number; iters: number }
  | { op: 'work'; statement: Uint8Array; bits: number; start: number; iters: number }
  | { op: 'seal'; key: Uint8Array; text: Retold }
)
export type DerivationAnswer =
  | { id: number; ok: true; key: Uint8Array }
  /** A handle, since a page that stores megabytes of its own bytes copies them several times. */
  | { id: number; ok: true; sealed: Blob }
  | { id: number; ok: false; err: string }

type SealRequest = Extract<DerivationRequest, { op: 'seal' }>

const record = new Listener()

function seal({ id, key, text }: SealRequest): void {
  try {
    const sealed = withWhole(record.hear(text), (whole) => new Blob([seal_local(key, whole) as Uint8Array<ArrayBuffer>]))
    thread.postMessage({ id, ok: true, sealed }, [])
  } finally {
    wipeBytes(key)
  }
}

function derive(request: Exclude<DerivationRequest, SealRequest>): Uint8Array {
  switch (request.op) {
    case 'argon2ex': return argon2_derive_ex(request.pw, request.salt, request.m >>> 0, request.t >>> 0, request.p >>> 0)
    case 'psk': return psk_key(request.pw, request.aSign, request.bSign)
    case 'hold': return mail2_grind_hold_bits(
      request.mb, request.until >>> 0, request.bits >>> 0, request.start, request.iters >>> 0,
    ) ?? new Uint8Array(0)
    case 'work': return work_grind(request.statement, request.bits, request.start, request.iters) ?? new Uint8Array(0)
    // Also whatever an older page calls otherwise.
    default: return argon2_derive(request.pw, request.salt)
  }
}

/** The worker's own side of the channel: the page's types do not know it. */
const thread = self as unknown as {
  onmessage: ((event: MessageEvent<DerivationRequest>) => void) | null
  postMessage(answer: DerivationAnswer, moved: Transferable[]): void
}

deriveInPlace()
let starting: Promise<unknown> | undefined

thread.onmessage = async ({ data: request }) => {
  try {
    // The first start counts: one that failed fails every later request of this worker.
    starting ??= coreInit(request.mod ?? undefined)
    await starting
    if (request.op === 'seal') return seal(request)
    const key = derive(request)
    thread.postMessage({ id: request.id, ok: true, key }, [key.buffer as ArrayBuffer])
  } catch (error) {
    thread.postMessage({ id: request.id, ok: false, err: messageOf(error) }, [])
  }
}
