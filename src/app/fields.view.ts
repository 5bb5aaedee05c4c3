const HELP_OFF = { autocorrect: 'off', autocapitalize: 'none', spellcheck: 'false', writingsuggestions: 'false', autocomplete: 'off' }
const NO_TEXT = ['checkbox', 'radio', 'file']

/** What is typed here is nobody's to correct, keep or send to a spelling service. */
export function stripTypingAids(): void {
  for (const field of document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')) {
    if (NO_TEXT.includes(field.type)) continue
    for (const [name, value] of Object.entries(HELP_OFF)) field.setAttribute(name, value)
  }
}
