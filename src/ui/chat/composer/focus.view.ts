import { el, isNarrow } from '../../../kit/index.view.ts'

/** On a phone the field would raise the keyboard the moment a chat is opened. */
export function focusComposer(): void {
  if (isNarrow()) return
  const before = document.activeElement
  setTimeout(() => {
    // Who went on to another field meanwhile writes there.
    if (![before, document.body].includes(document.activeElement)) return
    const field = el('text')
    if (field?.offsetParent) field.focus({ preventScroll: true })
  }, 50)
}
