/** From the sealed store to the device's own folder: what somebody else sent is weighed before. */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import type { Message } from '../../state/types.ts'
import { blobFromStored, fileExt } from '../../store/index.ts'
import { confirmFileRisk, fileRiskSender, imgSaveName } from './gate.ts'
import { saveBytes, saveRefused } from './save.view.ts'

const HEAD = 16

/** True once the device has it. `sender`: who sent it, where the message alone does not tell. */
export async function saveFile(m: Message, sender = fileRiskSender(m)): Promise<boolean> {
  if (saveRefused()) return false
  const { file } = m
  const bytes = file?.id ? await blobFromStored(file.id, file.chunks, file.mime) : null
  if (!bytes || !file) {
    toast(t('files.gone'))
    return false
  }
  const head = new Uint8Array(await bytes.slice(0, HEAD).arrayBuffer())
  const name = (file.mime?.startsWith('image/') && imgSaveName(file.name, head)) || file.name || `file.${fileExt(file)}`
  if (m.who !== 'me' && !(await confirmFileRisk(name, head, sender))) return false
  saveBytes(bytes, name)
  return true
}
