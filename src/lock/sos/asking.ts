/**
 * Whether the queue that an alert goes to still stands, as a relay knows it: a letter without its work is refused for the work
 * where the write token is good, and nothing of it is kept. "Ready" is said of what was tried.
 */
import { gConcat } from '../../base/bytes.ts'
import { randomBytes, resp_error } from '../../core/index.ts'
import { relays, shuffled } from '../../net/index.ts'
import { BOX_SIZE, boxOf, decodeRequest, encodeRequest, REFUSAL, workAsked } from '../../wire/index.ts'

/** The alert with other content, or a relay that asks for no work any more would call for help. */
function letterLike(alert: Uint8Array): Uint8Array {
  const request = decodeRequest(alert)
  if (request.kind !== 'DepositQueue') throw new TypeError('an alert goes into a queue')
  const { token, envelope } = request
  const content = randomBytes(envelope.length - BOX_SIZE)
  return encodeRequest({ kind: 'DepositQueue', token, envelope: gConcat(boxOf(envelope), content) })
}

/**
 * Undefined while nobody could tell. One relay is enough to say that it stands; that it is gone, half of them must say, since a
 * false word would send the person looking for help elsewhere.
 */
export async function isQueueGone(alert: Uint8Array): Promise<boolean | undefined> {
  const letter = letterLike(alert)
  let gone = 0
  let stands = 0
  for (const { anonCh } of shuffled(relays)) {
    if (!anonCh.ready()) continue
    const answer = await anonCh.rpc(letter).catch(() => undefined)
    if (!answer) continue
    const refusal = resp_error(answer)
    if (refusal === REFUSAL.writeToken) gone++
    // Taken without its work: its owner asks for none any more, and cannot open it.
    else if (!refusal || workAsked(refusal) !== undefined) stands++
    if (stands && !gone) return false
  }
  return gone ? gone >= stands : undefined
}
