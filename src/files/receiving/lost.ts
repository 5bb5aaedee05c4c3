/** Own files whose copy on this device is gone, while the message still tells where the relays have them. */
import type { Message } from '../../state/types.ts'
import { fileKeysState, idbDelFile } from '../../store/index.ts'
import { amSecondary, save } from '../../vault/index.ts'
import { repaint } from '../records.ts'
import { runOf } from './download.ts'
import { chatOf } from './trust.ts'

const mayBeLost = (m: Message): boolean =>
  !!m.file?.id && !!m.loc && m.prog === undefined && !m.failed && !amSecondary() && !runOf(m) && !!chatOf(m)

/** True: from now on the message offers to fetch it. Null: the store gives no answer. */
export async function fileLocalLost(m: Message): Promise<boolean | null> {
  if (!mayBeLost(m)) return false
  const { id, chunks } = m.file!
  const found = await fileKeysState(id, chunks)
  if (found !== 'gone') return found && false
  if (!mayBeLost(m) || m.file!.id !== id) return false
  for (const field of ['id', 'chunks'] as const) delete m.file![field]
  save('f2')
  // What is left of it.
  void idbDelFile(id!)
  repaint(m)
  return true
}
