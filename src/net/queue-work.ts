/** More work for a deposit into a queue that fills: its relay names the price. */
import { queue_statement, queue_worked, work_grind } from '../core/index.ts'
import { searchWork } from '../vault/index.ts'
import { QUEUE_WORK_MOST } from '../wire/index.ts'

/** The same deposit, good for any queue unless `bits` names less. Nothing when no such work was found. */
export async function moreWork(request: Uint8Array, bits = QUEUE_WORK_MOST): Promise<Uint8Array | undefined> {
  const statement = queue_statement(request)
  const found = await searchWork(bits, {
    there: (start, iters) => ({ op: 'work', statement, bits, start, iters }),
    here: (start, tries) => work_grind(statement, bits, start, tries),
  })
  return found && queue_worked(request, found)
}
