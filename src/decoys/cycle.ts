/** A calendar of cycles: marks days, and says when the next ones are due. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { DAY_MS } from '../base/time.ts'
import { dayOf, format, kept, show, submit, words } from './frame.ts'
import { cycle } from './texts/cycle.ts'

interface Diary {
  /** Marked days, as "2026-12-23". */
  days: string[]
  /** Days from one beginning to the next, as entered. */
  length: number
}

const word = words(cycle)

const diary = kept<Diary>('cycle', { days: [], length: 28 })
let month = new Date(new Date().getFullYear(), new Date().getMonth(), 1)
let said = ''

/** Noon: a change to summer time never moves a day. */
const noon = (day: string): number => new Date(`${day}T12:00`).getTime()
const apart = (from: string, to: string): number => Math.round((noon(to) - noon(from)) / DAY_MS)
const marked = (day: string): boolean => diary.all.days.includes(day)

/** First days of all periods: those with no mark on the day before. */
const starts = (): string[] => diary.all.days.toSorted().filter((day) => !marked(dayOf(noon(day) - DAY_MS)))

/** How a day to come is likely to be. */
function forecast(day: string): 'due' | 'fertile' | '' {
  const last = starts().at(-1)
  const from = last ? apart(last, day) : 0
  if (!last || from <= 0) return ''
  const { length } = diary.all
  const at = from % length
  if (from >= length && at < 5) return 'due'
  return at >= length - 19 && at <= length - 13 ? 'fertile' : ''
}

function toggle(day: string): void {
  const { days } = diary.all
  diary.keep({ ...diary.all, days: marked(day) ? days.filter((one) => one !== day) : [...days, day] })
  paint()
}

const setLength = submit(([typed], form) => {
  const length = Number(typed)
  const sound = Number.isInteger(length) && length >= 15 && length <= 60
  said = word(sound ? 'cycle.saved' : 'cycle.wrong')
  if (sound) diary.keep({ ...diary.all, length })
  form.querySelector('input')!.value = String(diary.all.length)
  paint()
})

function turn(months: number): void {
  month = new Date(month.getFullYear(), month.getMonth() + months, 1)
  paint()
}

function summary(): TemplateResult | typeof nothing {
  const last = starts().at(-1)
  if (!last) return html`<p class="empty">${word('cycle.hint')}</p>`
  const { length } = diary.all
  const now = apart(last, dayOf(Date.now()))
  if (now < 0) return nothing
  const next = noon(last) + Math.max(1, Math.ceil((now + 1) / length)) * length * DAY_MS
  return html`<section class="card mean"><span><b>${(now % length) + 1}</b> ${word('cycle.day')}</span>
    <span class="side">${word('cycle.next')}: ${format(next, { day: 'numeric', month: 'long' })}</span></section>`
}

function grid(): TemplateResult {
  const today = dayOf(Date.now())
  // The week begins on Monday.
  const lead = (month.getDay() + 6) % 7
  const count = new Date(month.getFullYear(), month.getMonth() + 1, 0).getDate()
  const days = Array.from({ length: count }, (_, at) => new Date(month.getFullYear(), month.getMonth(), at + 1, 12))
  const week = Array.from({ length: 7 }, (_, at) => format(new Date(2024, 0, at + 1), { weekday: 'short' }))
  return html`<div class="month">
    ${week.map((name) => html`<i>${name}</i>`)}
    ${days.map((date, at) => {
      const day = dayOf(date)
      return html`<button class="day ${marked(day) ? 'on' : forecast(day)} ${day === today ? 'today' : ''}" ?disabled=${day > today}
        aria-pressed=${marked(day)} style=${at ? '' : `grid-column:${lead + 1}`} @click=${() => toggle(day)}>${at + 1}</button>`
    })}
  </div>`
}

const paint = show(word('cycle.title'), () => html`
  ${summary()}
  <section class="card">
    <div class="bar">
      <button class="plain" aria-label=${word('cycle.before')} @click=${() => turn(-1)}>‹</button>
      <h2>${format(month, { month: 'long', year: 'numeric' })}</h2>
      <button class="plain" aria-label=${word('cycle.after')} @click=${() => turn(1)}>›</button>
    </div>
    ${grid()}
    <p class="legend"><span class="on">${word('cycle.period')}</span><span class="due">${word('cycle.due')}</span><span class="fertile">${word('cycle.fertile')}</span></p>
  </section>
  <form class="card inline" @submit=${setLength}>
    <label>${word('cycle.length')}<input id="length" inputmode="numeric" autocomplete="off" value=${String(diary.all.length)}></label>
    <button>${word('cycle.save')}</button><p class="trouble" role="status">${said}</p>
  </form>`)
