/** What the static page gets before it is shown. */
import { device } from '../base/device.ts'
import { giveUpOpenings } from '../base/indexed.ts'
import { run } from '../state/run.ts'

/** Before any store is opened: who leaves in the first moment of a first visit must not find the stores shut on return. */
export function leaveStoresFree(): void {
  // That there is such a listener keeps the page from being kept for a return. Phones do not heed it.
  addEventListener('unload', () => {})
  addEventListener('pagehide', () => {
    if (run._stateLoaded) return
    giveUpOpenings()
    addEventListener('pageshow', () => location.reload(), { once: true })
  })
}

const HELP_OFF = { autocorrect: 'off', autocapitalize: 'none', spellcheck: 'false', writingsuggestions: 'false', autocomplete: 'off' }
const NO_TEXT = ['checkbox', 'radio', 'file']

/** What is typed here is nobody's to correct, keep or send to a spelling service. */
export function stripTypingAids(): void {
  for (const field of document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')) {
    if (NO_TEXT.includes(field.type)) continue
    for (const [name, value] of Object.entries(HELP_OFF)) field.setAttribute(name, value)
  }
}

/** On a weak device, when its owner chose so: no blur, shadows or animations, from the first frame on. */
export function economyMode(): void {
  document.body.classList.toggle('lowpower', device.isOn('zelna_lowpower'))
  document.documentElement.classList.toggle('no-lg2', !device.isOn('zelna_lg2'))
}
