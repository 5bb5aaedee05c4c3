/**
 * The thread that proves payments. The library and its circuit take some 330 MB, so the thread ends when nobody needs it; that
 * also ends what it knew of a payment. One message at a time.
 */
import * as o1js from 'o1js'
import { messageOf } from '../../base/errors.ts'
import { circuit, commitment, nullifier, numberOf, payRequest, type PayRequest, type Spent } from '../../registry/money/index.ts'
import { decodeWhole } from '../../wire/names/index.ts'

export type ProverMessage = { id: number } & ({ op: 'payLoad' } | { op: 'payProve'; req: Uint8Array<ArrayBuffer> })
export type ProverAnswer = { id: number } & (
  { ev: 'load'; pm: number } | { ok: true; proof?: Uint8Array<ArrayBuffer> } | { err: ProverError; msg: string }
)
/** `bad`: no such request. `witness`: it proves nothing. */
export type ProverError = 'bad' | 'witness' | 'oom' | 'internal'

/** A note's place in the log, plus this for a real one: so a dummy never has a real note's nullifier. */
const REAL = 1n << 32n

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
  const { Bool, Field } = o1js
  const places = [request.spent1, request.spent2].map((note) => BigInt(note.index) + (note.isReal ? REAL : 0n))
  const notes = [request.spent1, request.spent2].map((note, i): Spent => ({
    v: Field(note.v), nk: Field(numberOf(note.nk)), rho: Field(numberOf(note.rho)),
    path: Array.from({ length: 32 }, (_, level) => Field(numberOf(note.path.subarray(level * 32, level * 32 + 32)))),
    bits: Array.from({ length: 33 }, (_, bit) => Bool(((places[i]! >> BigInt(bit)) & 1n) === 1n)),
  }))
  const [nf1, nf2] = [request.spent1, request.spent2].map((note, i) => Field(nullifier(numberOf(note.nk), numberOf(note.rho), places[i]!)))
  const made = [request.made1, request.made2].map(({ v, address }) => ({ v: Field(v), a: Field(numberOf(address)) }))
  const [c1, c2] = [request.made1, request.made2].map(({ v, address }) => Field(commitment(BigInt(v), numberOf(address))))
  const pub = { root: Field(numberOf(request.root)), nf1: nf1!, nf2: nf2!, c1: c1!, c2: c2!, out: Field(request.out), ctx: Field(numberOf(request.ctx)) }
  let proof: string
  try {
    ({ proof } = (await payment.prove(pub, notes[0]!, notes[1]!, made[0]!, made[1]!)).toJSON())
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
