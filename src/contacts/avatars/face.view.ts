/** A picture lies over the letters of a face, so nothing moves when it comes or goes. */
import { html, nothing } from 'lit-html'
import { make } from '../../kit/index.view.ts'
import type { PeerKey } from '../../state/types.ts'
import { myPicture, personPicture } from './faces.ts'
import { pictureChanged } from './stored.ts'

/** For a template: what stands behind the letters. */
export const pictureOver = (url: string | undefined): unknown =>
  url ? html`<img src=${url} alt="" draggable="false">` : nothing

/** For a face that is no template's: shows this picture on it, or none. */
export function paintPicture(face: Element | null, url: string | undefined): void {
  const shown = face?.querySelector<HTMLImageElement>(':scope > img')
  if (!face || shown?.getAttribute('src') === url) return
  if (!url) return shown?.remove()
  if (shown) return void (shown.src = url)
  const picture = Object.assign(make('img'), { src: url, alt: '', draggable: false })
  // Over the letters, under the dot in the corner.
  face.firstChild?.after(picture)
}

/** For a face that is made once and shows one person for as long as it stands. */
export function paintPersonAvatar(face: HTMLElement, key: PeerKey): void {
  paintPicture(face, personPicture(key))
  const end = pictureChanged.on((changed) => {
    if (!face.isConnected) end()
    else if (changed === key) paintPicture(face, personPicture(key))
  })
}

export const paintMyAvatar = (face: Element | null): void => paintPicture(face, myPicture())
