/** The photo editor's door. The editor behind it is loaded late. */
import { messageOf } from '../base/errors.ts'
import { lateRoom } from '../base/late.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import type { Cover } from '../kit/index.view.ts'
import type { PhotoEditor } from './batch.ts'

const editor = lateRoom(() => import('./editor/editor.view.ts'))

export const editPhotos: PhotoEditor = async (photos, batch) => {
  try {
    ;(await editor.load()).edit(photos, batch)
  } catch (error) {
    // A photo that was meant to be looked at first never leaves without it.
    console.warn('Zelna: the photo editor:', messageOf(error))
    toast(t('pe.notLoaded'))
  }
}

export const editorLayer: Cover = {
  shown: () => document.querySelector('#peHouse:not(.gone)'),
  close: () => editor.room?.back(),
}
