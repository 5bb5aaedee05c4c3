import { el, isNarrow } from '../../../kit/index.view.ts'

/** On a phone the field would raise the keyboard the moment a chat is opened. */
export function focusComposer(): void {
  if (isNarrow()) return
  const before = document.activeElement
  setTimeout(() => {
    const now = document.activeElement
    // Who went on to another field, sheet or message meanwhile stays there. A button only has the focus back from a sheet that closed.
    if (now !== before && now?.closest('.modal, input, textarea, select, .msg')) return
    const field = el('text')
    if (field?.offsetParent) field.focus({ preventScroll: true })
  }, 50)
}
