/** From the sealed store to the device's own folder: what somebody else sent is weighed before. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { confirmFileRisk, fileRiskSender, imgSaveName } from '../../../media/index.ts'
import { saveBytes } from '../../../media/index.view.ts'
import type { Message } from '../../../state/types.ts'
import { blobFromStored } from '../../../store/index.ts'

const HEAD = 16

export async function saveFile(m: Message): Promise<void> {
  const { file } = m
  const bytes = file?.id ? await blobFromStored(file.id, file.chunks, file.mime) : null
  if (!bytes || !file) return toast(t('files.gone'))
  const head = new Uint8Array(await bytes.slice(0, HEAD).arrayBuffer())
  const name = (file.mime?.startsWith('image/') && imgSaveName(file.name, head)) || file.name
  if (m.who !== 'me' && !(await confirmFileRisk(name, head, fileRiskSender(m)))) return
  saveBytes(bytes, name)
}
