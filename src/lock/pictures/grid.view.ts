/** Pictures in ten columns, chosen in an order: for the choice, the training and the unlock screen. */
import { t } from '../../base/text.ts'
import { make } from '../../kit/index.view.ts'
import { shuffled } from '../../net/index.ts'
import type { Pictures } from './images.ts'
import { EMOJI_SECRET } from './record.ts'

/** So long the last mark is seen before the pictures go. */
const SEEN_MS = 180

/** `changed` hears every change of the choice. Gives what to put on the page. */
export function pictureGrid(ids: readonly string[], pictures: Pictures, changed: (picks: readonly string[]) => void): HTMLElement {
  const picks: string[] = []
  const counter = make('p', 'em-count')
  counter.setAttribute('role', 'status')
  const grid = make('div', 'em-grid')
  const cells = new Map<string, HTMLElement>()

  const paint = (): void => {
    counter.textContent = t('em.picked', { n: picks.length })
    for (const [id, cell] of cells) {
      const place = picks.indexOf(id) + 1
      cell.setAttribute('aria-pressed', String(place > 0))
      if (place) cell.dataset.place = String(place)
      else delete cell.dataset.place
    }
  }
  for (const [at, id] of ids.entries()) {
    const image = make('img')
    image.src = pictures.get(id)!
    // What it shows is half of a secret, and nobody's to read out or to drag away.
    image.alt = ''
    image.draggable = false
    const cell = make('button', 'em-cell')
    cell.type = 'button'
    cell.setAttribute('aria-label', t('em.cell', { n: at + 1 }))
    cell.append(image)
    cell.addEventListener('click', () => {
      const chosen = picks.indexOf(id)
      if (chosen >= 0) picks.splice(chosen, 1)
      else if (picks.length < EMOJI_SECRET) picks.push(id)
      else return
      paint()
      changed(picks)
    })
    cells.set(id, cell)
    grid.append(cell)
  }
  paint()
  const whole = make('div', 'em-pick')
  whole.append(counter, grid)
  return whole
}

/** One try on freshly shuffled pictures: the eighth choice ends it. Gives the way to stop it. */
export function emojiOneShot(box: HTMLElement, pool: readonly string[], pictures: Pictures, onDone: (picks: string[]) => void): () => void {
  let stopped = false
  const whole = pictureGrid(shuffled(pool), pictures, (picks) => {
    if (picks.length < EMOJI_SECRET) return
    whole.inert = true
    setTimeout(() => !stopped && onDone([...picks]), SEEN_MS)
  })
  box.replaceChildren(whole)
  return () => {
    stopped = whole.inert = true
  }
}
