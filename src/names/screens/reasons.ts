/** One table from the word for what stands in the way to the sentence that people read. */
import { t } from '../../base/text.ts'
import type { Done, Reason } from '../types.ts'

/** What a payment may tell others, and has to be agreed to. */
const WARNINGS: Readonly<Record<string, readonly string[]>> = {
  pause: ['ns.w2.warn.pause', 'ns.w2.warn.part'],
  recent_restore: ['ns.w2.warn.recent_restore'],
  fee_step: ['ns.w2.warn.fee_step'],
  fast_merge: ['ns.w2.warn.fast_merge'],
  gift_visible: ['ns.w2.warn.gift_visible'],
  gift_linkable: ['ns.w2.warn.gift_linkable'],
  few_sources: ['ns.w2.warn.few_sources'],
  relay_income: ['ns.w2.warn.relay_income'],
}
export const warningTexts = (words: readonly string[]): string[] => words.flatMap((word) => WARNINGS[word] ?? []).map((key) => t(key))

const SENTENCES: Readonly<Record<string, string>> = {
  readonly: 'ns.err.readonly',
  unsupported: 'ns.err.unsupported',
  clock: 'ns.err.clock',
  outdated: 'ns.err.outdated',
  restoring: 'ns.restore.progress',
  save: 'ns.err.save',
  tooFew: 'ns.nick.tooFew',
  noMoney: 'ns.nick.noMoney',
  taken: 'ns.st.lost',
  // The network
  offline: 'ns.err.offline',
  paused: 'ns.err.paused',
  sync: 'ns.w2.sync',
  scanning: 'ns.w2.scanning',
  noEntry: 'ns.err.noEntry',
  noNet: 'ns.err.noNet',
  noBlocks: 'ns.err.noBlocks',
  stale: 'ns.err.noBlocks',
  netBusy: 'ns.err.netBusy',
  noReceiver: 'ns.err.noReceiver',
  relayBad: 'ns.err.relayBad',
  oneRelay: 'ns.err.oneRelay',
  fewHolders: 'ns.err.fewHolders',
  refused: 'ns.err.refused',
  missed: 'ns.err.late',
  expired: 'ns.err.expiredDay',
  expiredDay: 'ns.err.expiredDay',
  // Paying for a name
  consent: 'ns.err.consent',
  insufficient: 'ns.err.insufficient',
  walletLoad: 'ns.err.walletLoad',
  payFail: 'ns.err.payFail',
  busy: 'ns.w2.busy',
  // What the device does instead of working
  waitScreen: 'ns.err.waitScreen',
  call: 'ns.pow.call',
  voice: 'ns.pow.voice',
  transfer: 'ns.pow.transfer',
  heat: 'ns.pow.heat',
  saver: 'ns.pow.saver',
  battery: 'ns.pow.battery',
  waitCharge: 'ns.pow.waitCharge',
  waitIdle: 'ns.pow.waitIdle',
}

export const reasonText = (word: Reason): string => t((Object.hasOwn(SENTENCES, word) && SENTENCES[word]) || 'ns.err.generic')

/** Those whose sentence asks for another try. */
const TRIED_BY_ITSELF: Readonly<Record<string, string>> = { netBusy: 'ns.err.busy', noReceiver: '', relayBad: '' }
/** What holds up something that goes on by itself: nobody has to press anything. `otherwise`: the key of what it waits for in any case. */
export const waitText = (word: Reason, otherwise: string): string => t((TRIED_BY_ITSELF[word] ?? SENTENCES[word]) || otherwise)

/** Nothing for what went well. */
export const troubleOf = (done: Done): string | undefined => ('ok' in done ? undefined : reasonText(done.err))
