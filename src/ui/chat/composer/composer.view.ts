/** The field below the log: it grows with its text, and Enter sends. */
import { el, fsNow } from '../../../kit/index.view.ts'
import { doSend, type Composer } from './send.ts'

const MAX_HEIGHT = 150

export const composer: Composer = {
  text: () => el<HTMLTextAreaElement>('text')?.value ?? '',
  clear: () => setComposer(''),
}

export function setComposer(text: string): void {
  const field = el<HTMLTextAreaElement>('text')
  if (!field) return
  field.value = text
  grow(field)
}

function grow(field: HTMLTextAreaElement): void {
  field.style.height = ''
  if (field.offsetParent) field.style.height = `${Math.min(field.scrollHeight, MAX_HEIGHT * fsNow())}px`
}

export function wireComposer(): void {
  const field = el<HTMLTextAreaElement>('text')
  field?.addEventListener('input', () => grow(field))
  field?.addEventListener('keydown', (event) => {
    // Older input methods report 229 while a word is still being composed.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing || event.keyCode === 229) return
    event.preventDefault()
    void doSend(composer)
  })
  el('btnSend')?.addEventListener('click', () => void doSend(composer))
}

/** On a phone the field would raise the keyboard the moment a chat is opened. */
export function focusComposer(): void {
  if (matchMedia('(max-width: 760px)').matches) return
  setTimeout(() => {
    const field = el('text')
    if (field?.offsetParent) field.focus({ preventScroll: true })
  }, 50)
}
