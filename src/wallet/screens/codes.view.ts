/** Codes that change hands: the one to be paid by, and vouchers, which are money themselves. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { MINUTE_MS, now, sleep } from '../../base/time.ts'
import { count, line, withUnit } from '../../names/screens/index.view.ts'
import {
  button, cancel, close, codeBox, codeField, digits, ending, failed, field, isGone, isRead, paint, pane, sendAway, spend, standing, state, troubleOf, turnTo,
  typedAmount, wallet, warnings,
} from './desk.view.ts'

const AGAIN_MS = { busy: 1000, scanning: 15_000 } as const

/** A fresh code each time. While the wallet is at work it is asked again, and comes by itself. */
export async function openReceive(): Promise<void> {
  turnTo('receive')
  const mine = pane
  while (mine === pane) {
    const answer = await wallet().receiveCode()
    if (mine !== pane) return
    if ('ok' in answer) Object.assign(mine, { made: answer.code, check: answer.check, error: '' })
    else if (answer.err !== 'busy') mine.error = troubleOf(answer)
    paint()
    const again = 'ok' in answer ? undefined : AGAIN_MS[answer.err as keyof typeof AGAIN_MS]
    if (!again) return
    await sleep(again)
  }
}

export const receive = (): TemplateResult => html`
  ${pane.error ? line('warning', pane.error, 'warn') : codeBox(t('ns.v.receive'), pane.made)}
  ${pane.check ? html`${digits(pane.check)}<p class="hint">${t('ns.w2.checkHintRecv')}</p>` : nothing}
  ${ending(button(t('common.done'), () => turnTo('home'), 'primary'))}`

export const enter = (): TemplateResult => html`
  ${codeField(t('ns.v.ph'))}
  <p class="hint">${t('ns.w2.giftCash')}</p>
  ${standing()}
  ${ending(cancel(), button(t('ns.w2.giftIn'), take, 'primary', !pane.code.trim() || isGone()))}`

/** The field is emptied once the wallet keeps the code: it is money. */
async function take(): Promise<void> {
  const mine = pane
  if (mine.isLeaving || !isRead()) return
  mine.isLeaving = true
  paint()
  const answer = await wallet().enter(mine.code.trim())
  delete mine.isLeaving
  if ('ok' in answer) toast(t(answer.kind === 'receipt' ? 'ns.w2.receiptIn' : 'ns.w2.vAccepted'))
  // Whoever closed the sheet would take it for money that is on its way.
  if (mine !== pane) return 'ok' in answer ? undefined : toast(troubleOf(answer, mine.name))
  if ('ok' in answer) return close()
  failed(answer)
  paint()
}

export const give = (): TemplateResult => (pane.made ? html`
  ${codeBox(t('ns.w2.vCode'), pane.made)}
  ${pane.isUnsure ? line('warning', t('ns.w2.unsure'), 'warn') : nothing}
  ${line('warning', t('ns.w2.giveCash'), 'warn')}
  ${pane.etaMin ? html`<p class="hint">${t('ns.w2.vEta', { n: count(pane.etaMin) })}</p>` : nothing}
  ${ending(button(t('common.done'), () => turnTo('home'), 'primary'))}` : html`
  ${field('amount', t('ns.w2.amount'), 'decimal')}
  <p class="hint">${t('ns.w2.giveCash')}</p>
  <p class="hint">${withUnit(t('ns.w2.fee'))}</p>
  ${standing()}
  ${ending(cancel(), button(t('ns.w2.vOut'), make, 'primary', !pane.amount.trim() || pane.busy !== undefined))}`)

/** The code is shown only once the money has left, or may have. */
async function make(): Promise<void> {
  const mine = pane
  const amount = typedAmount(mine.amount)
  if (!amount) {
    mine.error = t('ns.w2.amountBad')
    return paint()
  }
  const answer = await spend((how) => wallet().give(amount, mine.warn, how)) as { code?: string; err?: string; etaMin?: number } | undefined
  if (!answer?.code) return
  if (mine !== pane) return toast(t('ns.w2.giftSent'))
  Object.assign(mine, { made: answer.code, isUnsure: answer.err === 'unsure', etaMin: answer.etaMin })
  paint()
}

/** One that was made here and taken by nobody. */
export function mine(): TemplateResult {
  const { about, made, waitsUntil = 0, busy, warn } = pane
  const gift = state().gifts.find(({ nf1 }) => nf1 === about)
  const canMove = !!gift && gift.idx >= 0
  const isWaiting = waitsUntil > now()
  const back = (agreed = warn): void => void takeBack(gift!.idx, agreed)
  return html`
    <p class="hint">${withUnit(t('ns.w2.myGift', { v: gift?.v ?? (pane.amount || '…') }))}</p>
    ${made ? html`${codeBox(t('ns.w2.vCode'), made)}${line('warning', t('ns.w2.giveCash'), 'warn')}` : nothing}
    ${isWaiting ? html`${line('clock', t('ns.w2.giftWait', { n: count(Math.max(1, Math.ceil((waitsUntil - now()) / MINUTE_MS))) }))}<p class="hint">${t('ns.w2.giftKeep')}</p>${warnings(['gift_linkable'])}` : nothing}
    ${standing()}
    ${ending(
      cancel(),
      made ? nothing : button(t('ns.w2.giftShow'), show, canMove ? '' : 'primary', !gift || busy !== undefined),
      !canMove ? nothing : isWaiting ? button(t('ns.w2.giftNow'), () => back([...warn, 'gift_linkable']), 'primary', busy !== undefined)
        : button(t('ns.w2.orphanBack'), () => back(), 'primary', busy !== undefined),
    )}`
}

async function show(): Promise<void> {
  const mine = pane
  const answer = await wallet().giftCode(mine.about)
  if (mine !== pane) return
  if ('ok' in answer) mine.made = answer.code
  else failed(answer)
  paint()
}

async function takeBack(index: number, agreed: typeof pane.warn): Promise<void> {
  const mine = pane
  await sendAway(async (how) => {
    const answer = await wallet().sweep(index, agreed, how)
    if ('err' in answer && answer.err === 'wait') mine.waitsUntil = ((answer as { until?: number }).until ?? 0) * 1000
    return answer
  })
}
