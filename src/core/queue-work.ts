/** Work for a deposit after it was made: the relay may ask for more while the queue fills. */
import { decodeRequest, encodeRequest, queueWork, type RequestOf } from '../wire/index.ts'
import { sha256 } from './binding.ts'

function depositIn(request: Uint8Array): RequestOf<'DepositQueue'> {
  const deposit = decodeRequest(request)
  if (deposit.kind !== 'DepositQueue') throw new TypeError('core: only a deposit into a queue carries work')
  return deposit
}

/** What the work is done over: `work_grind` searches with it, on whatever thread. */
export const queue_statement = (request: Uint8Array): Uint8Array => queueWork(depositIn(request).envelope, sha256)

/** The same deposit with the work that was found. */
export const queue_worked = (request: Uint8Array, found: Uint8Array): Uint8Array =>
  encodeRequest({ ...depositIn(request), work: Number(new DataView(found.buffer, found.byteOffset).getBigUint64(0)) })
