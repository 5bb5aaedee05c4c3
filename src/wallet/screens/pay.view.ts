/** Paying somebody: their code and the sum, then the digits that both compare, and then it goes by itself. */
import { html, type TemplateResult } from 'lit-html'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { line, warningTexts, withUnit } from '../../names/screens/index.view.ts'
import {
  button, cancel, codeField, digits, ending, failed, field, isRead, money, paint, pane, readFirst, sendAway, standing, state, troubleOf, turnTo, typedAmount, wallet,
} from './desk.view.ts'
import { askLater } from './home.view.ts'

export const pay = (): TemplateResult => html`
  ${codeField(t('ns.w2.codePh'))}
  ${field('amount', t('ns.w2.amount'), 'decimal')}
  ${field('memo', t('ns.w2.memo'))}
  <p class="hint">${withUnit(t('ns.w2.fee'))}</p>
  ${standing()}
  ${ending(cancel(), button(t('ns.w2.next'), next, 'primary', !pane.code.trim() || !pane.amount.trim()))}`

function next(): void {
  const { code, amount, memo } = pane
  if (!typedAmount(amount)) pane.error = t('ns.w2.amountBad')
  else {
    const found = wallet().check(code.trim())
    if ('err' in found) failed(found)
    else if (found.kind === 'A') return turnTo('confirm', { code, amount, memo, check: found.check!, readAt: readFirst() })
    // Somebody was given money, not a way to pay.
    else if (found.kind === 'B') return turnTo('enter', { code })
    else pane.error = t('ns.w2.notA')
  }
  paint()
}

export const confirm = (): TemplateResult => html`
  <p class="sum">${withUnit(`${pane.amount.trim()} PV`)}</p>
  ${digits(pane.check)}
  <p class="hint">${t('ns.w2.checkHint')}</p>
  ${standing()}
  ${ending(
    button(t('common.cancel'), () => turnTo('pay', { code: pane.code, amount: pane.amount, memo: pane.memo }), '', pane.isLeaving),
    button(t(pane.warn.length ? 'ns.w2.checkOk' : 'ns.w2.pay'), send, 'primary', pane.isLeaving),
  )}`

async function send(): Promise<void> {
  const mine = pane
  if (mine.isLeaving || !isRead()) return
  Object.assign(mine, { isLeaving: true, error: '' })
  paint()
  const answer = await wallet().send({ code: mine.code.trim(), check: mine.check, amount: typedAmount(mine.amount)!, memo: mine.memo, ack: [...mine.warn] })
  delete mine.isLeaving
  // Whoever closed the sheet would think that they had paid.
  if (mine !== pane) {
    if ('ok' in answer) return
    const why = answer.warn ? warningTexts([answer.warn]).join(' ') : troubleOf(answer, mine.name)
    return toast(t('ns.w2.outFail', { v: money(mine.amount.trim()), why }))
  }
  if ('ok' in answer) return turnTo('home')
  failed(answer)
  paint()
}

/** A transfer that no block takes at its price. */
export function fee(): TemplateResult {
  const { about, warn, busy } = pane
  const stuck = state().stuck.find(({ nf1 }) => nf1 === about)
  return html`
    ${line('warning', t('ns.w2.warn.fee_step'), 'warn')}
    ${standing()}
    ${ending(
      button(t('ns.btn.later'), () => {
        askLater(about)
        turnTo('home')
      }),
      button(t('ns.w2.bumpGo', { v: stuck?.fee ?? '…' }), () => void sendAway((how) => wallet().bump(about, stuck!.step, warn, how)), 'primary', !stuck || busy !== undefined),
    )}`
}

export function orphan(): TemplateResult {
  const { about, warn, busy } = pane
  const left = state().orphans.find(({ goal }) => goal === about)
  return html`
    <p class="hint">${withUnit(t('ns.w2.orphan', { v: left?.v ?? (pane.amount || '…') }))}</p>
    ${standing()}
    ${ending(cancel(), button(t('ns.w2.orphanBack'), () => void sendAway((how) => wallet().reclaim(about, warn, how)), 'primary', !left || busy !== undefined))}`
}
