/** One calm card in the middle of the screen: for a copy of the account, or for a password. */
import { device } from '../../base/device.ts'
import { t } from '../../base/text.ts'
import { now, since } from '../../base/time.ts'
import { closeModal, iconNode, make, openModal, type IconName } from '../../kit/index.view.ts'
import { securitySetup } from '../../lock/index.view.ts'
import { ageNow, bkLastCopy, bkSnoozeStep, hasCopy, longDate } from '../../store/index.ts'
import { exportAccount } from '../late.view.ts'
import { screens } from '../ports.ts'
import { obstacle, watchCalm } from './moment.view.ts'
import { dueReminder, noteShown, pwSnooze, pwWant, type Reminder } from './schedule.ts'

const TICK_MS = 2000
/** A press that was on its way when the card came up was meant for what lay there before. */
const TAP_GUARD_MS = 450

interface Card {
  id: string
  icon: IconName
  title: string
  why: string
  line?: string
  action: string
  later(): unknown
  go(): Promise<unknown>
}

export const openCard = (): HTMLElement | null => document.querySelector('.reminder')

export function rcardClose(): void {
  const card = openCard()
  if (!card) return
  closeModal(card)
  card.remove()
}

export function rcardOpen({ id, icon, title, why, line, action, later, go }: Card): void {
  const words = [make('h2', '', title), make('p', '', why), ...(line ? [make('p', 'dim small', line)] : [])]
  words.forEach((part, at) => (part.id = `${id}-${at}`))
  const put = make('button', 'btn', t('bkc.later'))
  put.dataset.close = ''
  const act = make('button', 'btn primary', action)
  const actions = make('div', 'actions')
  actions.append(put, act)
  const body = make('div', 'card')
  body.append(iconNode(icon), ...words, actions)
  const card = make('div', 'modal dialog reminder')
  card.id = id
  card.setAttribute('role', 'dialog')
  card.setAttribute('aria-modal', 'true')
  card.setAttribute('aria-labelledby', `${id}-0`)
  card.setAttribute('aria-describedby', words.slice(1).map((part) => part.id).join(' '))
  card.append(body)

  const opened = now()
  card.addEventListener('click', (event) => {
    if (since(opened) < TAP_GUARD_MS) event.stopImmediatePropagation()
  }, true)
  put.addEventListener('click', () => {
    later()
    rcardClose()
  })
  act.addEventListener('click', () => {
    rcardClose()
    void go().catch(() => {})
  })
  document.body.append(card)
  openModal(id)
  act.focus({ preventScroll: true })
  act.scrollIntoView({ block: 'nearest' })
}

export const cards: Record<Reminder, () => Card> = {
  backup: () => ({
    id: 'bkCard', icon: 'shield', title: t('ss.backupTitle'), why: `${t('bkc.why')} ${t('bk.elsewhere')}`, action: t('bkc.do'), later: bkSnoozeStep, go: exportAccount,
    // One from before this phone's key became part of the way in opens nothing once that key is lost.
    line: bkLastCopy() ? t(hasCopy() ? 'bkc.last' : 'bkc.prior', { date: longDate(bkLastCopy()) }) : t('bkc.none'),
  }),
  password: () => ({
    id: 'pwCard', icon: 'lock', title: t('pwc.title'), why: t('dev.pwBarWeb'), action: t('dev.pwBtn'), later: pwSnooze, go: securitySetup,
  }),
}

const SWITCH = { backup: 'zelna_test_bkcard', password: 'zelna_test_pwcard' } as const
/** Who drives a browser wants no reminder, unless that is what is tried. */
export const mayAppear = (card: Reminder): boolean => !navigator.webdriver || device.isOn(SWITCH[card])

function bkTick(): void {
  const card = openCard()
  const due = card ? undefined : dueReminder(ageNow(), mayAppear)
  if (!card && !due) return
  const why = obstacle()
  if (card) {
    if (why === 'acct' || why === 'lock' || why === 'call' || (card.id === 'pwCard' && !pwWant())) rcardClose()
  } else if (due && !why) {
    // The warning of a browser that may throw everything away goes first, and says the same.
    if (screens.offerDurable()) return
    noteShown(due)
    rcardOpen(cards[due]())
  }
}

/** Once, for the life of the page. */
function bkCardArm(): void {
  watchCalm()
  setInterval(bkTick, TICK_MS)
}
export { bkCardArm as wire }
