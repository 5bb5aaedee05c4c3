/** The unit of money, which no language translates. What it stands for is shown where it is pointed at or pressed, and read out. */
import { html, nothing, type TemplateResult } from 'lit-html'

const NAME = 'Zelna Private Voucher'
/** Glued to another letter or digit it is part of a word. */
const ALONE = /(?<![\p{L}\p{N}_])PV(?![\p{L}\p{N}_])/u

/** `isStop`: false inside a button or a label, whose press is their own. */
const unit = (isStop: boolean): TemplateResult => html`<span class="unit" tabindex=${isStop ? 0 : nothing} data-name=${NAME} @keydown=${close}
  ><span aria-hidden="true">PV</span><span class="spoken">${NAME}</span></span>`

/** The first Escape closes the hint alone. */
function close(event: KeyboardEvent): void {
  if (event.key !== 'Escape') return
  event.stopPropagation()
  event.preventDefault()
  ;(event.currentTarget as HTMLElement).blur()
}

export const withUnit = (text: string, isStop = true): (string | TemplateResult)[] =>
  text.split(ALONE).flatMap((part, at) => (at ? [unit(isStop), part] : [part]))
