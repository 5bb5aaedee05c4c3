/** A remote for gates and barriers that open when somebody calls their number. */
import { html, type TemplateResult } from 'lit-html'
import { confirmDrop, format, kept, show, submit, words } from './frame.ts'

interface Gate {
  number: string
  name: string
  /** When it was opened last. */
  at?: number
}

const word = words({
  title: ['Пульт доступа', 'Gate remote'],
  open: ['Открыть', 'Open'],
  never: ['ещё не открывали', 'not opened yet'],
  last: ['открывали', 'opened'],
  other: ['Добавить ворота', 'Add a gate'],
  number: ['Номер', 'Number'],
  name: ['Название', 'Name'],
  namePh: ['Двор, парковка, дача…', 'Yard, car park, cottage…'],
  save: ['Сохранить', 'Save'],
  wrong: ['Проверьте номер', 'Check the number'],
  drop: ['Удалить', 'Delete'],
  empty: ['Ворота и шлагбаумы с GSM-модулем открываются звонком. Сохраните их номер, и они откроются одним нажатием.', 'Gates and barriers with a GSM module open when you call them. Save their number, and one press opens them.'],
})

const gates = kept<Gate[]>('gate', [])
let trouble = ''

const add = submit(([number = '', name], form) => {
  const digits = number.replace(/[\s()-]/g, '')
  trouble = /^\+?\d{7,15}$/.test(digits) ? '' : word('wrong')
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
  at ? `${word('last')} ${format(at, { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' })}` : word('never')

const card = (gate: Gate): TemplateResult => html`<section class="card gate">
  <div><h2>${gate.name}</h2><span class="side">${when(gate)}</span></div>
  <button class="plain" aria-label="${word('drop')}: ${gate.name}" @click=${() => drop(gate)}>×</button>
  <a class="open" href="tel:${gate.number}" @click=${() => opened(gate)}>${word('open')}</a>
</section>`

const paint = show(word('title'), () => html`
  ${gates.all.length ? gates.all.map(card) : html`<p class="empty">${word('empty')}</p>`}
  <form class="card stacked" @submit=${add}>
    <h2>${word('other')}</h2>
    <label>${word('number')}<input id="number" inputmode="tel" autocomplete="off" placeholder="+7 900 000-00-00"></label>
    <label>${word('name')}<input id="name" autocomplete="off" maxlength="40" placeholder=${word('namePh')}></label>
    <button>${word('save')}</button><p class="trouble" role="alert">${trouble}</p>
  </form>`)
