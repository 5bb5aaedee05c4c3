/** A picture over the whole window. */
import { t } from '../../../base/text.ts'
import { iconButton, make } from '../../../kit/index.view.ts'
import { saveFile } from '../../../media/index.view.ts'
import type { Message } from '../../../state/types.ts'
import { blobUrlFor } from '../../../store/index.ts'

let open: { layer: HTMLElement; opener: Element | null } | undefined

export const viewerOpen = (): boolean => !!open

/** The one way in which a press on a picture shows it large. */
export async function openViewer(m: Message): Promise<void> {
  const url = m.file?.id && (await blobUrlFor(m.file.id, m.file.mime))
  if (!url) return
  closeViewer()
  const layer = make('div', 'fviewer')
  layer.setAttribute('role', 'dialog')
  layer.setAttribute('aria-modal', 'true')
  layer.setAttribute('aria-label', m.file?.name ?? '')
  const picture = make('img')
  picture.src = url
  picture.alt = m.file?.name ?? ''
  const tools = make('div', 'tools')
  const close = iconButton('close', t('common.close'), closeViewer)
  tools.append(make('span', 'clip', m.file?.name), iconButton('download', t('common.save'), () => void saveFile(m)), close)
  layer.append(picture, tools)
  layer.addEventListener('click', ({ target }) => target === layer && closeViewer())
  open = { layer, opener: document.activeElement }
  document.body.append(layer)
  close.focus()
}

export function closeViewer(): void {
  open?.layer.remove()
  if (open?.opener instanceof HTMLElement) open.opener.focus({ preventScroll: true })
  open = undefined
}
