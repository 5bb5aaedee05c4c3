/** A remote for gates and barriers that open when somebody calls their number. */
import { html, type TemplateResult } from 'lit-html'
import { confirmDrop, format, kept, show, submit, words } from './frame.ts'
import { gate } from './texts/gate.ts'

interface Gate {
  number: string
  name: string
  /** When it was opened last. */
  at?: number
}

const word = words(gate)

const gates = kept<Gate[]>('gate', [])
let trouble = ''

const add = submit(([number = '', name], form) => {
  const digits = number.replace(/[\s()-]/g, '')
  trouble = /^\+?\d{7,15}$/.test(digits) ? '' : word('gate.wrong')
  if (!trouble) {
    gates.keep([...gates.all.filter((gate) => gate.number !== digits), { number: digits, name: name || number }])
    form.reset()
  }
  paint()
})

function opened(gate: Gate): void {
  gates.keep(gates.all.map((one) => (one === gate ? { ...gate, at: Date.now() } : one)))
  paint()
}
function drop(gate: Gate): void {
  if (!confirmDrop(gate.name)) return
  gates.keep(gates.all.filter((one) => one !== gate))
  paint()
}

const when = ({ at }: Gate): string =>
  at ? `${word('gate.last')} ${format(at, { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' })}` : word('gate.never')

const card = (gate: Gate): TemplateResult => html`<section class="card gate">
  <div><h2>${gate.name}</h2><span class="side">${when(gate)}</span></div>
  <button class="plain" aria-label="${word('gate.drop')}: ${gate.name}" @click=${() => drop(gate)}>×</button>
  <a class="open" href="tel:${gate.number}" @click=${() => opened(gate)}>${word('gate.open')}</a>
</section>`

const paint = show(word('gate.title'), () => html`
  ${gates.all.length ? gates.all.map(card) : html`<p class="empty">${word('gate.empty')}</p>`}
  <form class="card stacked" @submit=${add}>
    <h2>${word('gate.other')}</h2>
    <label>${word('gate.number')}<input id="number" inputmode="tel" autocomplete="off" placeholder="+7 900 000-00-00"></label>
    <label>${word('gate.name')}<input id="name" autocomplete="off" maxlength="40" placeholder=${word('gate.namePh')}></label>
    <button>${word('gate.save')}</button><p class="trouble" role="alert">${trouble}</p>
  </form>`)
