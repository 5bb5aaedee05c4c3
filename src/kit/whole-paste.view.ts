import { t } from '../base/text.ts'
import { toast } from './toast.view.ts'

/**
 * Once, for the life of the page: what is too long for a field of many lines stays in the clipboard, and a word says so. The browser
 * would cut off its end, which nobody sees there.
 */
export function pasteWhole(): void {
  addEventListener('beforeinput', (event) => {
    const field = event.target
    if (!event.data || !(field instanceof HTMLTextAreaElement) || field.maxLength < 0) return
    const left = field.value.length - (field.selectionEnd - field.selectionStart)
    if (left + event.data.length <= field.maxLength) return
    event.preventDefault()
    toast(t('send.tooLong'))
  })
}
