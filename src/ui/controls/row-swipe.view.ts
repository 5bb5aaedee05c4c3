/** A chat's row, dragged sideways, uncovers what can be done with it. Up and down stays the list's own scrolling. */
import { t } from '../../base/text.ts'
import { conversation } from '../../chats/index.ts'
import { openDeleteChoice } from '../../contacts/index.view.ts'
import { buzz } from '../../kit/index.ts'
import { el, iconButton, make } from '../../kit/index.view.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { holdList } from '../list/list.view.ts'
import { personDeeds, type Deed } from './person-deeds.ts'
import { isSideways, offsetOf, restOf, sideAfter, type Side } from './row-swipe.ts'

interface Drag {
  row: HTMLElement
  id: number
  x: number
  y: number
  rest: number
  offset: number
  /** It turned out to be a swipe. */
  locked: boolean
}

const SETTLED_MS = 250

const sideOf = (row: HTMLElement): Side => (row.classList.contains('swiped') ? 'swiped' : row.classList.contains('swipedR') ? 'swipedR' : '')

function settle(row: HTMLElement, side: Side): void {
  row.classList.remove('swiping')
  row.style.removeProperty('--swipe')
  for (const one of ['swiped', 'swipedR']) row.classList.toggle(one, one === side)
  if (!side) setTimeout(() => sideOf(row) || row.classList.contains('swiping') || row.querySelectorAll('.rowacts').forEach((part) => part.remove()), SETTLED_MS)
}

export function closeSwipeRows(except?: HTMLElement): void {
  for (const row of el('contacts')?.querySelectorAll<HTMLElement>('.swiped, .swipedR') ?? []) if (row !== except) settle(row, '')
}

/** Made for the row that needs them: a long list would otherwise carry four buttons a row for nothing. */
function addActions(row: HTMLElement, key: PeerKey, c: Contact): void {
  if (row.querySelector('.rowacts')) return
  const deeds = personDeeds(key, c)
  const part = (place: string, ...buttons: Deed[]): HTMLElement => {
    const node = make('div', `rowacts ${place}`)
    // The row's menu offers the same to the keyboard and to screen readers.
    node.setAttribute('aria-hidden', 'true')
    node.append(...buttons.map(({ icon, label, act }) => {
      const button = iconButton(icon, label, (event) => {
        event.stopPropagation()
        closeSwipeRows()
        act()
      })
      button.tabIndex = -1
      return button
    }))
    return node
  }
  row.append(
    part('start', deeds.unread),
    part('end', deeds.pin, deeds.mute, { icon: 'bin', label: t('common.delete'), act: () => openDeleteChoice(key) }),
  )
}

export function wireRowSwipe(): void {
  const list = el('contacts')
  if (!list) return
  let drag: Drag | undefined
  let spent = false

  const end = (side: (drag: Drag) => Side): void => {
    const done = drag
    drag = undefined
    if (!done?.locked) return
    settle(done.row, side(done))
    holdList(false)
  }

  list.addEventListener('pointerdown', (event) => {
    spent = false
    // A second finger puts the row back where it was. So does a new press, when the end of the one before never came.
    end(({ rest }) => sideAfter(rest, rest))
    if (!event.isPrimary) return
    const target = event.target as Element
    if (event.button !== 0 || target.closest('.rowacts')) return
    const row = target.closest<HTMLElement>('li')
    if (!row) return closeSwipeRows()
    const rest = restOf(sideOf(row))
    drag = { row, id: event.pointerId, x: event.clientX, y: event.clientY, rest, offset: rest, locked: false }
  })

  list.addEventListener('pointermove', (event) => {
    if (event.pointerId !== drag?.id) return
    const dx = event.clientX - drag.x
    if (!drag.locked) {
      const sideways = isSideways(dx, event.clientY - drag.y)
      if (sideways === undefined) return
      const key = drag.row.querySelector<HTMLElement>('[data-k]')?.dataset.k
      const c = key && conversation(key)?.contact
      if (!sideways || !c) {
        drag = undefined
        return
      }
      drag.locked = true
      // A row that moved away under the finger would end the gesture.
      holdList(true)
      list.setPointerCapture(event.pointerId)
      closeSwipeRows(drag.row)
      addActions(drag.row, key, c)
      drag.row.classList.add('swiping')
    }
    drag.offset = offsetOf(drag.rest, dx)
    drag.row.style.setProperty('--swipe', `${drag.offset}px`)
  })

  const release = (cancelled: boolean) => (event: PointerEvent): void => {
    if (event.pointerId !== drag?.id) return
    if (drag.locked) {
      spent = true
      buzz(6)
    }
    end(({ rest, offset }) => sideAfter(rest, offset, cancelled))
  }
  list.addEventListener('pointerup', release(false))
  list.addEventListener('pointercancel', release(true))
  // The element under the finger loses it to the list at the beginning of every swipe, and that says nothing.
  list.addEventListener('lostpointercapture', (event) => event.target === list && release(false)(event))

  list.addEventListener('click', (event) => {
    const swiped = spent
    spent = false
    // The click that ends a swipe opens nothing, nor does one that only puts an open row away.
    if (!swiped && ((event.target as Element).closest('.rowacts') || !list.querySelector('.swiped'))) return
    if (!swiped) closeSwipeRows()
    event.stopPropagation()
    event.preventDefault()
  }, { capture: true })
}
