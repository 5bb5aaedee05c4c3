/**
 * One lens under the bar's current tab instead of a mark on each. It slides to the next one, and follows a finger that drags
 * along the bar. The tabs keep their own clicks.
 */
import { make } from '../kit/index.view.ts'

const DRAG_PX = 6

export function startLens(bar: HTMLElement): () => void {
  const lens = make('i', 'lg2-lens')
  lens.setAttribute('aria-hidden', 'true')
  bar.append(lens)
  bar.classList.add('has-lens')
  const { touchAction } = bar.style
  // A drag along the bar is ours, and no scroll that would cancel it.
  bar.style.touchAction = 'pan-y'

  let width = 0
  let frame = 0
  let press: { id: number; x: number; tab: HTMLElement; dragging: boolean } | undefined
  const tabs = (): HTMLElement[] => [...bar.querySelectorAll<HTMLElement>('.navbtn')]

  const place = (x: number, w: number): void => {
    width = w
    lens.style.setProperty('--lens-x', `${x}px`)
    lens.style.setProperty('--lens-w', `${w}px`)
  }
  const sync = (): void => {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      if (press?.dragging) return
      const current = bar.querySelector<HTMLElement>('.navbtn.on')
      if (!current) lens.style.setProperty('--lens-w', `${width = 0}px`)
      // A bar that is out of sight keeps its lens where it was: it must not slide in from the side on return.
      else if (current.offsetWidth) place(current.offsetLeft, current.offsetWidth)
    })
  }

  const down = (event: PointerEvent): void => {
    const tab = (event.target as Element).closest<HTMLElement>('.navbtn')
    if (press || event.button > 0 || !tab) return
    press = { id: event.pointerId, x: event.clientX, tab, dragging: false }
    tab.setPointerCapture(event.pointerId)
  }
  const move = (event: PointerEvent): void => {
    if (event.pointerId !== press?.id) return
    if (!press.dragging && Math.abs(event.clientX - press.x) < DRAG_PX) return
    press.dragging = true
    lens.classList.add('lg2-lens--drag')
    const low = tabs()[0]!.offsetLeft
    const x = event.clientX - bar.getBoundingClientRect().left - bar.clientLeft - width / 2
    place(Math.round(Math.max(low, Math.min(x, bar.clientWidth - low - width))), width)
  }
  const up = (event: PointerEvent): void => {
    if (event.pointerId !== press?.id) return
    const { tab, dragging } = press
    press = undefined
    if (!dragging) return
    lens.classList.remove('lg2-lens--drag')
    if (event.type === 'pointerup') {
      const all = tabs()
      const under = all.findLast((one) => one.getBoundingClientRect().left <= event.clientX) ?? all[0]!
      if (under !== tab) under.click()
    }
    // The browser's own click after a drag would lead back to the tab where it began.
    const drop = (click: Event): void => {
      click.stopPropagation()
      click.preventDefault()
    }
    bar.addEventListener('click', drop, true)
    setTimeout(() => bar.removeEventListener('click', drop, true))
    sync()
  }

  const sizes = new ResizeObserver(sync)
  for (const one of [bar, ...tabs()]) sizes.observe(one)
  const marks = new MutationObserver(sync)
  marks.observe(bar, { subtree: true, childList: true, attributeFilter: ['class'] })
  const listeners = { pointerdown: down, pointermove: move, pointerup: up, pointercancel: up }
  for (const [type, listener] of Object.entries(listeners)) bar.addEventListener(type, listener as EventListener)
  sync()

  return () => {
    sizes.disconnect()
    marks.disconnect()
    for (const [type, listener] of Object.entries(listeners)) bar.removeEventListener(type, listener as EventListener)
    cancelAnimationFrame(frame)
    lens.remove()
    bar.classList.remove('has-lens')
    bar.style.touchAction = touchAction
  }
}
