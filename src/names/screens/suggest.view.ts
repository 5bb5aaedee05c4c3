/** What is typed behind an "@": up to five usernames that this device knows, in one row above the field. Nobody is asked. */
import { html, render } from 'lit-html'
import { t } from '../../base/text.ts'
import { el, make } from '../../kit/index.view.ts'
import { namesRoomNow } from '../late.ts'

const MOST = 5
/** Behind a letter it is an address of e-mail. */
const BEGUN = /(?<![A-Za-z0-9_.@])@([A-Za-z0-9-]{0,63})$/

export function wireSuggestions(): void {
  const field = el<HTMLTextAreaElement>('text')
  const pill = field?.parentElement
  if (!field || !pill) return
  const row = make('div', 'suggest')
  row.id = 'nameSuggest'
  row.setAttribute('role', 'group')
  row.hidden = true
  pill.parentElement!.before(row)

  const begun = (): string | undefined => BEGUN.exec(field.value.slice(0, field.selectionEnd))?.[1]
  const take = (name: string): void => {
    const end = field.selectionEnd
    field.focus()
    field.setRangeText(`${name} `, end - begun()!.length - 1, end, 'end')
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const look = (): void => {
    const prefix = begun()
    const found = prefix === undefined ? [] : (namesRoomNow()?.like(prefix.toLowerCase()) ?? []).slice(0, MOST)
    // Most letters begin no name, and cost no frame.
    if (!found.length && row.hidden) return
    row.hidden = !found.length
    row.setAttribute('aria-label', t('ns.nicks.title'))
    render(found.map(({ name, called }) => html`
      <button class="btn" type="button" @click=${() => take(name)}><bdi dir="ltr">${name}</bdi>${called === name ? '' : html`<bdi class="dim">${called}</bdi>`}</button>`), row)
  }
  field.addEventListener('input', look)
  field.addEventListener('keyup', look)
  // Sending empties the field without a word.
  pill.addEventListener('click', look)
  field.addEventListener('blur', ({ relatedTarget }) => { if (!row.contains(relatedTarget as Node | null)) row.hidden = true })
  // The field keeps the focus, and a phone its keyboard.
  row.addEventListener('mousedown', (event) => event.preventDefault())
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowUp' || row.hidden || event.isComposing) return
    event.preventDefault()
    row.querySelector('button')!.focus()
  })
  row.addEventListener('keydown', ({ key, target }) => {
    const next = key === 'ArrowRight' ? 'nextElementSibling' : key === 'ArrowLeft' ? 'previousElementSibling' : undefined
    if (next) ((target as Element)[next] as HTMLElement | null)?.focus()
    else if (key === 'ArrowDown') field.focus()
  })
}
