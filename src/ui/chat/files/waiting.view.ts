/** The files that leave with the next words, each with a cross. */
import { t } from '../../../base/text.ts'
import { el, iconButton, iconNode, make } from '../../../kit/index.view.ts'
import { syncFloat } from '../float.view.ts'
import { chPending, pendingChanged, takeAway } from './waiting.ts'

export function wirePending(): void {
  pendingChanged.on(() => {
    const row = el('chPending')!
    row.hidden = !chPending.length
    row.replaceChildren(...chPending.map((file) => {
      const chip = make('span', 'chip')
      const look = file.mime.startsWith('image/') ? 'image' : file.mime.startsWith('video/') ? 'film' : 'file'
      chip.append(iconNode(look), make('bdi', 'clip', file.name), iconButton('close', t('file.takeAway', { name: file.name }), () => {
        takeAway([file])
        el('text')?.focus({ preventScroll: true })
      }))
      return chip
    }))
    syncFloat()
  })
}
