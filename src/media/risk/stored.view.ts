/** From the sealed store to the device's own folder: what somebody else sent is weighed before. */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import type { Message } from '../../state/types.ts'
import { blobFromStored, fileExt } from '../../store/index.ts'
import { confirmFileRisk, fileRiskSender, imgSaveName } from './gate.ts'
import { saveBytes, saveRefused } from './save.view.ts'

const HEAD = 16

/** `sender`: who sent it, where the message alone does not tell. */
export async function saveFile(m: Message, sender = fileRiskSender(m)): Promise<void> {
  if (saveRefused()) return
  const { file } = m
  const bytes = file?.id ? await blobFromStored(file.id, file.chunks, file.mime) : null
  if (!bytes || !file) return toast(t('files.gone'))
  const head = new Uint8Array(await bytes.slice(0, HEAD).arrayBuffer())
  const name = (file.mime?.startsWith('image/') && imgSaveName(file.name, head)) || file.name || `file.${fileExt(file)}`
  if (m.who !== 'me' && !(await confirmFileRisk(name, head, sender))) return
  saveBytes(bytes, name)
}
