/** One floating menu for the whole client: whoever opens it closes the one before. */
import { iconNode, make } from './element.view.ts'
import { LG2 } from './glass.view.ts'
import type { IconName } from './icons.ts'

export interface MenuItemOptions {
  /** Present: a radio item, marked when true. */
  checked?: boolean
  /** Opens another menu, which takes the place of this one. */
  sub?: boolean
  /** A second, dimmer line; the icon then leads. */
  desc?: string
  icon?: IconName
  id?: string
  /** Cannot be undone: drawn in the danger colour. */
  danger?: boolean
}
export type MenuItem = readonly [label: string, action: () => void, options?: MenuItemOptions]

export interface MenuOptions {
  /** What opened the menu gets the focus back; a button also says that it is expanded. */
  owner?: HTMLElement
  /** Where that stands now, if it may be drawn anew while the menu is open. */
  ownerNow?: () => HTMLElement | undefined
  /** Opened from the keyboard: the first item takes the focus. */
  focus?: boolean
  cls?: string
  /** `x` is the menu's right edge. */
  right?: boolean
  maxW?: number
}

const MARGIN = 8
let menu: HTMLElement | null = null
let owner: HTMLElement | null = null
let ownerNow: MenuOptions['ownerNow']

export function showListMenu(x: number | undefined, y: number | undefined, items: readonly MenuItem[], options: MenuOptions = {}): void {
  closeMsgMenu()
  const surface = make('div', `menu floating msgmenu ${options.cls ?? ''}`.trim())
  surface.setAttribute('role', 'menu')
  surface.append(...items.map(([label, action, item]) => menuBtn(label, action, item)))
  if (options.maxW) surface.style.maxWidth = `${options.maxW}px`
  document.body.append(surface)
  LG2.attach(surface, { prio: 100, strong: true })

  // Its box on the screen is still growing.
  const { offsetWidth: width, offsetHeight: height } = surface
  const left = x === undefined ? 100 : options.right ? x - width : x
  surface.style.left = `${inside(left, width, innerWidth)}px`
  surface.style.top = `${inside(y ?? 100, height, innerHeight)}px`

  menu = surface
  // Wherever the focus is: a menu opened by the pointer takes none, and its arrows must not move what lies under it.
  addEventListener('keydown', menuKeys, true)
  // On the next task, or the press that opens the menu would close it.
  setTimeout(() => { if (menu === surface) addEventListener('pointerdown', _msgMenuOutside, true) })
  owner = options.owner ?? null
  ownerNow = options.ownerNow
  sayExpanded(true)
  if (options.focus) surface.querySelector('button')?.focus()
}

/** Of a message or a row the focus comes back as well, but only a button can be expanded. */
function sayExpanded(expanded: boolean): void {
  if (owner?.matches('button, [role=button]')) owner.setAttribute('aria-expanded', String(expanded))
}

function inside(wanted: number, size: number, room: number): number {
  return Math.max(MARGIN, Math.min(wanted, room - size - MARGIN))
}

function menuBtn(label: string, action: () => void, options: MenuItemOptions = {}): HTMLButtonElement {
  const { checked, sub, desc, icon, id, danger } = options
  const item = make('button', danger ? 'danger' : '')
  item.type = 'button'
  if (id) item.id = id
  item.setAttribute('role', checked === undefined ? 'menuitem' : 'menuitemradio')
  if (checked !== undefined) item.setAttribute('aria-checked', String(checked))
  if (sub) item.setAttribute('aria-haspopup', 'menu')
  const mark = checked ? 'check' : checked === undefined ? (sub ? 'chevron' : icon) : undefined
  if (desc === undefined) {
    item.append(make('span', '', label), ...(mark ? [iconNode(mark)] : []))
  } else {
    item.classList.add('rich')
    const text = make('span')
    text.append(make('b', '', label), make('small', '', desc))
    item.append(...(mark ? [iconNode(mark)] : []), text)
  }
  item.addEventListener('click', (event) => {
    event.stopPropagation()
    closeMsgMenu()
    action()
  })
  return item
}

function menuKeys(event: KeyboardEvent): void {
  const items = [...menu?.querySelectorAll('button') ?? []]
  const at = items.indexOf(document.activeElement as HTMLButtonElement)
  if (event.key === 'Tab') {
    // Beyond its items the keys go on from what opened it.
    if (at < 0 || at === (event.shiftKey ? 0 : items.length - 1)) closeMsgMenu()
    return
  }
  if (event.key === 'Escape') closeMsgMenu()
  else if (event.key === 'ArrowDown') items[(at + 1) % items.length]?.focus()
  else if (event.key === 'ArrowUp') items.at(at <= 0 ? -1 : at - 1)?.focus()
  else if (event.key === 'Home') items[0]?.focus()
  else if (event.key === 'End') items.at(-1)?.focus()
  // It chooses nothing yet, and must not send what is being written under the menu.
  else if (event.key !== 'Enter' || at >= 0) return
  event.preventDefault()
  event.stopPropagation()
}

export function closeMsgMenu(): void {
  const held = menu?.contains(document.activeElement)
  removeEventListener('keydown', menuKeys, true)
  removeEventListener('pointerdown', _msgMenuOutside, true)
  menu?.remove()
  menu = null
  sayExpanded(false)
  if (held) (owner?.isConnected ? owner : ownerNow?.())?.focus()
  owner = null
  ownerNow = undefined
}

/** When each opener was last pressed while its menu was open. */
const pressed = new WeakMap<Element, number>()

/**
 * For the click handler of a button that opens a menu: the press that closed its menu ends in a click that must not open
 * it again. A click from the keyboard carries no `detail`, and the second one of a double click opens it for good.
 */
export function justClosed(button: Element, event: MouseEvent): boolean {
  return event.detail === 1 && performance.now() - (pressed.get(button) ?? -Infinity) < 500
}

function _msgMenuOutside(event: Event): void {
  const target = event.target as Node
  if (menu?.contains(target)) return
  if (owner?.contains(target)) pressed.set(owner, performance.now())
  closeMsgMenu()
}
