/**
 * Questions and messages that stop the person, not the page. They may stack; only the topmost answers the keyboard. To
 * everybody else a dialog is an open sheet whose close control is its refusal, so that "back" works on it unasked.
 */
import type { ConfirmOptions, PromptOptions } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { make } from './element.view.ts'

type Kind = 'alert' | 'confirm' | 'prompt'

const open: HTMLElement[] = []
let count = 0

/** True in a driven browser, where questions answer themselves unless the test asks to see them. */
function uiAutoAccept(): boolean {
  try {
    return navigator.webdriver && localStorage.getItem('zelna_test_dialogs') !== '1'
  } catch {
    return false
  }
}

export async function uiAlert(message: unknown): Promise<void> {
  await uiDialog('alert', message)
}

export async function uiConfirm(message: unknown, options?: ConfirmOptions): Promise<boolean> {
  return uiAutoAccept() || (await uiDialog('confirm', message, options)) !== undefined
}

/** The text, also an empty one; nothing when it was cancelled. */
export async function uiPrompt(message: unknown, options?: PromptOptions): Promise<string | undefined> {
  return uiAutoAccept() ? options?.value ?? '' : uiDialog('prompt', message, options)
}

/** Completes with the field's text ("" without a field) when accepted, with nothing when declined. */
function uiDialog(kind: Kind, message: unknown, options: PromptOptions = {}): Promise<string | undefined> {
  // A second press, before the question was seen: the answer to the first one counts, and counts once.
  if (message && open.some((one) => one.querySelector('.dialog-text')?.textContent === String(message))) return Promise.resolve(undefined)
  return new Promise((resolve) => {
    const before = document.activeElement
    const text = make('p', 'dialog-text', message == null ? '' : String(message))
    text.id = `dialog-${++count}`
    const field = kind === 'prompt' ? promptField(text.id, options) : undefined
    const cancel = kind === 'alert' ? undefined : make('button', 'btn', options.cancel ?? t('common.cancel'))
    const ok = make('button', options.danger ? 'btn danger' : 'btn primary', options.ok ?? t('common.ok'))
    const first = options.first && make('button', 'btn', options.first.text)
    ;(cancel ?? ok).dataset.close = ''

    const actions = make('div', 'actions')
    actions.append(...[cancel, first, ok].filter((button) => button !== undefined))
    const card = make('div', 'card')
    card.setAttribute('role', field ? 'dialog' : 'alertdialog')
    card.setAttribute('aria-modal', 'true')
    card.setAttribute('aria-labelledby', text.id)
    card.append(...(text.textContent ? [text] : []), ...(field ? [field] : []), actions)
    const dialog = make('div', 'modal dialog')
    dialog.append(card)

    const stops = [field, cancel, first, ok].filter((control) => control !== undefined)
    const close = (accepted: boolean): void => {
      const at = open.indexOf(dialog)
      if (at < 0) return
      open.splice(at, 1)
      removeEventListener('keydown', onKey, true)
      dialog.classList.remove('show')
      setTimeout(() => dialog.remove(), 200)
      if (before instanceof HTMLElement && before !== document.body && before.isConnected) before.focus({ preventScroll: true })
      resolve(accepted ? field?.value ?? '' : undefined)
    }

    // Ahead of the page's own Escape and Enter, or the same press would also close what lies under the dialog.
    const onKey = (event: KeyboardEvent): void => {
      if (open.at(-1) !== dialog) return
      const composing = event.isComposing || event.keyCode === 229
      if (event.key === 'Escape') close(kind === 'alert')
      else if (event.key === 'Tab') {
        const at = stops.indexOf(document.activeElement as HTMLButtonElement)
        const step = event.shiftKey ? -1 : 1
        stops[at < 0 ? 0 : (at + step + stops.length) % stops.length]!.focus()
      } else if (event.key === 'Enter' && !composing) {
        if (first && document.activeElement === first) first.click()
        else close(document.activeElement !== cancel || !cancel)
      } else return
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    addEventListener('keydown', onKey, true)

    ok.addEventListener('click', () => close(true))
    cancel?.addEventListener('click', () => close(false))
    first?.addEventListener('click', () => {
      close(false)
      options.first!.go()
    })
    // A selection that began on the words may end beside the card, and answers nothing.
    let beganBeside = false
    dialog.addEventListener('pointerdown', ({ target }) => { beganBeside = target === dialog })
    dialog.addEventListener('click', ({ target }) => { if (target === dialog && beganBeside) close(kind === 'alert') })

    document.body.append(dialog)
    open.push(dialog)
    requestAnimationFrame(() => {
      if (!open.includes(dialog)) return
      dialog.classList.add('show')
      field?.select()
      ;(field ?? ok).focus()
    })
  })
}

function promptField(labelId: string, options: PromptOptions): HTMLInputElement {
  const field = make('input', 'field')
  field.type = 'text'
  field.autocomplete = 'off'
  field.spellcheck = false
  field.placeholder = options.placeholder ?? ''
  field.value = String(options.value ?? '')
  field.setAttribute('aria-labelledby', labelId)
  return field
}
