/** The sheet of money in every state, without a network: /gallery?wallet=home. */
import { signal } from '../../src/base/signal.ts'
import { coreInit } from '../../src/core/index.ts'
import type { WalletRoom, WalletState } from '../../src/wallet/room.ts'
import { turnTo, type Pane, type PaneName } from '../../src/wallet/screens/desk.view.ts'
import { openWallet } from '../../src/wallet/screens/room.view.ts'

const now = Math.floor(Date.now() / 1000)
const balance = {
  total: '42,50', available_now: '30,00', preparing: '12,50', incoming: '0,00', gifts_in: '5,00', sending: '0,00', dust: '0,00', relay_income: '0,00',
}
const rest: WalletState = {
  balance, isOpen: true, isSyncing: false, step: 'point', isBusy: false, trouble: '', out: [], flight: 0, unsure: 0, waiting: [], notices: [], news: [], history: [], isHistoryOn: true,
  gifts: [], orphans: [], stuck: [], relays: 0,
}
const full: Partial<WalletState> = {
  out: [{ id: '1', v: '7,00', st: 'prep', p: 40 }, { id: '2', v: '3,00', st: 'fail', p: 0, err: 'cut' }], flight: 1, waiting: [{ at: now - 300 }],
  history: [
    { id: 9, dir: 'out', kind: 'pay', state: 'flight', at: now - 600, v: '12,00', fee: '0,01', to: 'ZV1A8K2MQ…', memo: 'За хлеб' },
    { id: 8, dir: 'in', kind: 'received', state: 'final', at: now - 90_000, v: '30,00', fee: '' },
    { id: 7, dir: 'out', kind: 'claim', state: 'lost', at: now - 900_000, v: '10,00', fee: '0,01' },
  ],
  gifts: [{ nf1: 'g', v: '5,00', idx: 3 }], stuck: [{ nf1: 's', fee: '0,10', step: 1 }], orphans: [{ goal: 'o', v: '2,00' }],
}
const code = `ZV1A${'8K2MQ7'.repeat(15)}`
const check = '48151623420815162342'

const panes: Record<string, [PaneName, Partial<Pane>?, Partial<WalletState>?]> = {
  home: ['home'], full: ['home', {}, full], opening: ['home', {}, { balance: undefined, isSyncing: true }], receive: ['receive', { made: code, check }],
  pay: ['pay', { code, amount: '12', memo: 'За хлеб' }], confirm: ['confirm', { code, amount: '12', check }],
  asked: ['confirm', { code, amount: '12', check, warn: ['pause', 'few_sources'] }], enter: ['enter'], give: ['give', { amount: '5', busy: { stage: 'prove', p: 0.37, usualMs: 9000 } }],
  given: ['give', { made: code, isUnsure: true }], mine: ['mine', { about: 'g' }, full], fee: ['fee', { about: 's' }, full], history: ['history', {}, full],
  entry: ['entry', { about: '9' }, full], receipt: ['receipt'], relays: ['relays'], key: ['relays', { about: code }], line: ['relays', { made: `ZELNA_REWARD_ADDR=${code}` }, { relays: 2 }],
}

export async function showWallet(named: string): Promise<void> {
  await coreInit()
  const [name, pane, state] = panes[named]!
  const room = { moved: signal(), state: () => ({ ...rest, ...state }), watch() {}, open: async () => ({ ok: true }) }
  openWallet(room as unknown as WalletRoom)
  turnTo(name, pane)
}
