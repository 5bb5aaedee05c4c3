/** A diary of blood pressure. */
import { html, nothing, svg, type TemplateResult } from 'lit-html'
import { confirmDrop, dayOf, format, kept, show, submit, words } from './frame.ts'
import { bp } from './texts/bp.ts'

interface Reading {
  at: number
  upper: number
  lower: number
  pulse?: number
}

const word = words(bp)

const readings = kept<Reading[]>('bp', [])
let trouble = ''

const within = (value: number, least: number, most: number): boolean => Number.isInteger(value) && value >= least && value <= most

const add = submit(([upper, lower, pulse], form) => {
  const [high, low, beats] = [upper, lower, pulse].map(Number) as [number, number, number]
  const sound = within(high, 60, 280) && within(low, 30, 180) && high > low && (!pulse || within(beats, 30, 240))
  trouble = sound ? '' : word('bp.wrong')
  if (sound) {
    readings.keep([{ at: Date.now(), upper: high, lower: low, ...(pulse && { pulse: beats }) }, ...readings.all])
    form.reset()
    ;(document.activeElement as HTMLElement | null)?.blur()
  }
  paint()
})

function grade({ upper, lower }: Reading): 'low' | 'normal' | 'raised' | 'high' {
  if (upper >= 140 || lower >= 90) return 'high'
  if (upper >= 130 || lower >= 85) return 'raised'
  return upper < 90 || lower < 60 ? 'low' : 'normal'
}

function average(): TemplateResult | typeof nothing {
  const week = readings.all.filter(({ at }) => at > Date.now() - 7 * 86_400_000)
  if (!week.length) return nothing
  const mean = (of: (one: Reading) => number): number => Math.round(week.reduce((sum, one) => sum + of(one), 0) / week.length)
  return html`<section class="card mean"><span>${word('bp.week')}</span><b>${mean((one) => one.upper)}/${mean((one) => one.lower)}</b>${chart()}</section>`
}

/** The latest fourteen, the oldest at the left. */
function chart(): TemplateResult | typeof nothing {
  const shown = readings.all.slice(0, 14).toReversed()
  if (shown.length < 2) return nothing
  const values = shown.flatMap(({ upper, lower }) => [upper, lower])
  const [least, most] = [Math.min(...values) - 5, Math.max(...values) + 5]
  const x = (at: number): number => 6 + (at * 288) / (shown.length - 1)
  const y = (value: number): number => 92 - ((value - least) * 84) / (most - least)
  const line = (of: (one: Reading) => number) => svg`<polyline points=${shown.map((one, at) => `${x(at)},${y(of(one))}`).join(' ')} />
    ${shown.map((one, at) => svg`<circle cx=${x(at)} cy=${y(of(one))} r="3" />`)}`
  return html`<svg class="chart" viewBox="0 0 300 100" role="img" aria-label=${word('bp.chart')}>
    <g>${line((one) => one.upper)}</g><g class="second">${line((one) => one.lower)}</g>
  </svg>`
}

function drop(reading: Reading): void {
  if (!confirmDrop(`${reading.upper}/${reading.lower}`)) return
  readings.keep(readings.all.filter((one) => one !== reading))
  paint()
}

const row = (one: Reading): TemplateResult => html`<li>
  <time>${format(one.at, { hour: '2-digit', minute: '2-digit' })}</time>
  <b>${one.upper}/${one.lower}</b>
  <span class="mark ${grade(one)}">${word(`bp.${grade(one)}`)}</span>
  <span class="side">${one.pulse ? `♥ ${one.pulse}` : ''}</span>
  <button class="plain" aria-label=${word('bp.drop')} @click=${() => drop(one)}>×</button>
</li>`

function days(): TemplateResult[] {
  const found = new Map<string, Reading[]>()
  for (const one of readings.all) found.set(dayOf(one.at), [...(found.get(dayOf(one.at)) ?? []), one])
  return [...found.values()].map((day) => html`<section class="card">
    <h2>${format(day[0]!.at, { weekday: 'long', day: 'numeric', month: 'long' })}</h2><ul>${day.map(row)}</ul>
  </section>`)
}

const field = (name: 'upper' | 'lower' | 'pulse', sample: string): TemplateResult => html`<label>${word(`bp.${name}`)}
  <input inputmode="numeric" autocomplete="off" placeholder=${sample} id=${name}></label>`

const paint = show(word('bp.title'), () => html`
  <form class="card fields" @submit=${add}>
    ${field('upper', '120')}${field('lower', '80')}${field('pulse', '70')}
    <button>${word('bp.add')}</button><p class="trouble" role="alert">${trouble}</p>
  </form>
  ${average()}${readings.all.length ? days() : html`<p class="empty">${word('bp.empty')}</p>`}`)
