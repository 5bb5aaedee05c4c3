/**
 * The thread that proves payments. The library and its circuit take some 330 MB, so the thread ends when nobody needs it; that
 * also ends what it knew of a payment. One message at a time.
 */
import * as o1js from 'o1js'
import { messageOf } from '../../base/errors.ts'
import { circuit, inputsOf, payRequest, type PayRequest } from '../../registry/money/index.ts'
import { decodeWhole } from '../../wire/names/index.ts'

export type ProverMessage = { id: number } & ({ op: 'payLoad' } | { op: 'payProve'; req: Uint8Array<ArrayBuffer> })
export type ProverAnswer = { id: number } & (
  { ev: 'load'; pm: number } | { ok: true; proof?: Uint8Array<ArrayBuffer> } | { err: ProverError; msg: string }
)
/** `bad`: no such request. `witness`: it proves nothing. */
export type ProverError = 'bad' | 'witness' | 'oom' | 'internal'

class Failure extends Error {
  constructor(readonly code: ProverError, message: string) {
    super(message)
  }
}

const answer = (word: ProverAnswer, moved: Transferable[] = []) => self.postMessage(word, { transfer: moved })

type Payment = ReturnType<ReturnType<typeof circuit>['payment']>
let loaded: Promise<Payment> | undefined

async function load(id: number): Promise<Payment> {
  if (loaded) return loaded
  answer({ id, ev: 'load', pm: 0 })
  loaded = (async () => {
    await o1js.initializeBindings()
    const payment = circuit(o1js).payment()
    await payment.compile()
    return payment
  })()
  const payment = await loaded
  answer({ id, ev: 'load', pm: 1000 })
  return payment
}

async function prove(id: number, request: PayRequest): Promise<Uint8Array<ArrayBuffer>> {
  const payment = await load(id)
  const inputs = inputsOf(o1js, request)
  let proof: string
  try {
    ({ proof } = (await payment.prove(...inputs)).toJSON())
  } catch (error) {
    throw isOutOfMemory(error) ? error : new Failure('witness', messageOf(error))
  }
  return Uint8Array.from(atob(proof), (letter) => letter.charCodeAt(0))
}

const isOutOfMemory = (error: unknown): boolean => error instanceof RangeError || /memory/i.test(messageOf(error))

async function serve(message: ProverMessage): Promise<void> {
  const { id } = message
  if (message.op === 'payLoad') {
    await load(id)
    return answer({ id, ok: true })
  }
  let request: PayRequest
  try {
    request = decodeWhole(payRequest, message.req)
  } catch (error) {
    throw new Failure('bad', messageOf(error))
  }
  try {
    const proof = await prove(id, request)
    answer({ id, ok: true, proof }, [proof.buffer])
  } finally {
    message.req.fill(0)
  }
}

let last: Promise<void> = Promise.resolve()
self.addEventListener('message', ({ data }: MessageEvent<ProverMessage>) => {
  last = last.then(() => serve(data)).catch((error: unknown) => {
    answer({ id: data.id, err: error instanceof Failure ? error.code : isOutOfMemory(error) ? 'oom' : 'internal', msg: messageOf(error) })
  })
})
