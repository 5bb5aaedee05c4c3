/** What a post carries, as its channel shows it and whoever it was passed on to. */
import { t } from '../../../base/text.ts'
import { iconNode, make } from '../../../kit/index.view.ts'
import type { MediaRef } from '../../../state/types.ts'
import { lbGalleryFor, openLightbox, warmLightbox } from '../../../viewer/index.view.ts'

export function mediumCard(medium: MediaRef, line: string, press?: HTMLElement): HTMLElement {
  const node = make('div', 'fcard')
  const words = make('div', 'words')
  words.append(make('bdi', 'fname', medium.name || t('prev.file')), make('span', 'fmeta', line))
  node.append(iconNode(medium.mime.startsWith('image/') ? 'image' : medium.mime.startsWith('video/') ? 'film' : 'file'), words, ...(press ? [press] : []))
  return node
}

/** The place of a picture. Its owner lays the picture in once it has an address; from then on a press opens it. */
export function pictureFrame({ name }: MediaRef): { frame: HTMLButtonElement; image: HTMLImageElement } {
  const frame = make('button', 'fpic pending')
  frame.type = 'button'
  frame.title = t('file.open')
  frame.append(iconNode('image'))
  const image = make('img', 'fimg')
  image.alt = name || t('prev.image')
  image.decoding = 'async'
  frame.addEventListener('click', () => image.src && void openLightbox(image.src, image.alt, lbGalleryFor(image.src)))
  void warmLightbox().catch(() => {})
  return { frame, image }
}
