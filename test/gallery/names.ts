/** The sheets of names in every state, without a network: /gallery?names=found. */
import { account_new, coreInit, queue_card } from '../../src/core/index.ts'
import { el } from '../../src/kit/index.view.ts'
import { tellNames } from '../../src/names/now.ts'
import { openDomain, openDomains, openName, openNick, openNicks, openSiteCard, wire } from '../../src/names/screens/room.view.ts'
import { standIn } from '../../src/names/screens/sheet.view.ts'
import type { NameResult, NamesRoom, NamesState, OwnName, Sync } from '../../src/names/types.ts'

const now = Date.now() / 1000
const DAY_S = 86_400
const never = new Promise<never>(() => {})

const own = (more: Partial<OwnName> = {}): OwnName => ({
  label: 'annabel', zone: 'nick', state: 'lease', reach: 'accept', about: '', autoRenew: true, expiresAt: now + 365 * DAY_S, main: true, ...more,
})
const claimed = (claim: OwnName['claim'], more: Partial<OwnName> = {}): OwnName => own({ state: 'registering', claim, ...more })
const synced: Sync = {
  stage: 'done', relays: { up: 3, of: 7 }, height: 48_213, signed: { count: 6, of: 7, pct: 86 }, agree: { count: 7, of: 7 },
}
const ready: NamesState = { names: [], network: 'ready', requests: true, sync: synced }

const deeds = (more: Partial<NamesRoom>): NamesRoom => ({
  resolveName: () => never, available: async () => 'free', nsRegister: async () => ({ ok: true }), cancel: async () => ({ ok: true }), dismiss() {},
  personOf: () => undefined, nameOf: () => undefined, like: () => [], sites: () => [], netMoved() {}, wipe() {},
  mail: { mark: () => never, call: () => never, elders: () => [], catalogue: () => [] },
  setReach: async () => ({ ok: true }), setAbout: async () => ({ ok: true }), setAutoRenew: async () => ({ ok: true }), setMain: async () => ({ ok: true }),
  renew: async () => ({ ok: true }), ask: async () => ({ ok: true }), ...more,
})
const found = (result: NameResult, name = '@annabel'): (() => void) => () => {
  standIn(async () => deeds({ resolveName: async () => result }))
  void openName(name)
}

async function taking(state: Partial<NamesState>, text: string, more: Partial<NamesRoom> = {}): Promise<void> {
  tellNames({ ...ready, ...state })
  standIn(async () => deeds(more))
  openNick()
  const field = el<HTMLInputElement>('nickField')
  if (!field) return
  field.value = text
  field.dispatchEvent(new Event('input'))
}
function going(name: OwnName): void {
  tellNames({ ...ready, names: [name] })
  openNick(name.label)
}
function having(names: readonly OwnName[], label?: string, state: Partial<NamesState> = {}): void {
  tellNames({ ...ready, ...state, names })
  standIn(async () => deeds({}))
  openNicks(label)
}

const since = Date.now() - 40 * DAY_S * 1000
const address = (): string => queue_card(account_new(), 0n, true)
const states: Record<string, () => void> = {
  finding: () => {
    standIn(async () => deeds({}))
    void openName('@annabel')
  },
  found: () => found({ kind: 'addr', addr: address(), meta: { since } })(),
  about: () => found({ kind: 'addr', addr: address(), meta: { since, display: 'Анна Ковалёва', about: 'Пеку хлеб и отвечаю по вечерам. <b>Всем</b>!' } })(),
  warned: () => found({
    kind: 'grace', addr: address(), meta: { since, warn: ['newOwner', 'otherPerson', 'stale'], newOwnerSince: since, contactName: 'Анна', display: 'Анна' },
  })(),
  intro: found({ kind: 'intro', cap: {}, meta: { since, about: 'Журналист. Пишите, если есть что рассказать.' } }),
  closed: found({ kind: 'closed', meta: { since } }),
  nobody: found({ kind: 'not_found', meta: {} }),
  offline: found({ kind: 'offline', meta: {} }),
  unverified: found({ kind: 'unverified', meta: {} }),
  site: found({ kind: 'site', meta: { since, days: 12, warn: ['young'] } }, 'annabel.zelna'),
  empty: () => void taking({}, ''),
  free: () => void taking({}, 'Annabel'),
  first: () => void taking({ requests: false }, 'annabel'),
  taken: () => void taking({}, 'annabel', { available: async () => 'taken' }),
  paid: () => void taking({}, 'alice'),
  priced: () => {
    void taking({}, 'alice', { nsRegister: async () => ({ err: 'pay', price: '10,00', keep: '0,50', warn: ['few_sources'], etaMs: 14_000 }) as never })
    setTimeout(() => document.querySelector<HTMLElement>('#mNick .primary')!.click(), 500)
  },
  wrong: () => void taking({}, 'anna_bel'),
  unknown: () => void taking({}, 'annabel', { available: async () => 'unknown' }),
  few: () => void taking({ network: 'tooFew' }, ''),
  behind: () => void taking({ network: 'behind', sync: { stage: 'chain', relays: { up: 2, of: 7 }, height: 47_900, target: 48_213, leftS: 12 } }, 'annabel'),
  work: () => going(claimed({ step: 'work', pct: 41, usualS: 32 })),
  held: () => going(claimed({ step: 'work', pct: 41, waits: 'battery' })),
  sent: () => going(claimed({ step: 'sent', pct: 100, took: [2, 4] })),
  waiting: () => going(claimed({ step: 'confirming', pct: 100, since: now - 42 })),
  open: () => going(claimed({ step: 'confirming', pct: 100, since: now - 42, keepOpen: true })),
  done: () => going(own()),
  lost: () => going(own({ state: 'lost', claim: { step: 'confirming', pct: 100, failed: 'taken' } })),
  none: () => having([]),
  list: () => having([
    own(), claimed({ step: 'sent', pct: 100, took: [1, 4] }, { label: 'anna-bakes', main: false }), own({ label: 'kovaleva', main: false, state: 'grace', expiresAt: now - 9 * DAY_S }),
  ]),
  page: () => having([own({ about: 'Пеку хлеб.' }), own({ label: 'kovaleva', main: false })], 'annabel'),
  grace: () => having([own({ state: 'grace', expiresAt: now - 9 * DAY_S })], 'annabel'),
  stalled: () => having([own()], undefined, { network: 'behind', sync: {
    ...synced, stage: 'chain', stalledSince: now - 900, lagging: 2, errors: { count: 4, lastAgoS: 20, why: 'noBlocks' },
  } }),
}

const server = { lane: 0, key: '9f3a…' }
const domain = (more: Partial<OwnName> = {}): OwnName => own({
  zone: 'zelna', reach: 'ignore', main: false, servers: { lanes: [server], standing: 'ok', until: now + 80 * DAY_S }, ...more,
})
const served: Partial<NamesRoom> = { trust: async () => ({ ok: true }), revoke: async () => ({ ok: true }), setRenewer: async () => ({ ok: true }) }
function owning(names: readonly OwnName[], ref?: string, press?: string): void {
  tellNames({ ...ready, names })
  standIn(async () => deeds(served))
  openDomains(ref)
  if (press) setTimeout(() => [...document.querySelectorAll<HTMLElement>('#mNames .btn, #mNames .row')].find(({ textContent }) => textContent.includes(press))!.click(), 200)
}
function naming(text: string, name?: OwnName): void {
  tellNames({ ...ready, names: name ? [name] : [] })
  standIn(async () => deeds(served))
  openDomain(name)
  const field = el<HTMLInputElement>('domField')
  if (!field || name) return
  field.value = text
  field.dispatchEvent(new Event('input'))
}
Object.assign(states, {
  domains: () => owning([domain(), domain({ label: 'hleb', zone: 'a', state: 'grace', expiresAt: now - 9 * DAY_S, servers: { lanes: [], standing: 'ok' } })]),
  domainless: () => owning([]),
  domain: () => owning([domain({ servers: { lanes: [server, { lane: 1, key: '07c2…' }], standing: 'queued' } })], 'annabel.zelna'),
  server: () => owning([domain()], 'annabel.zelna', 'Добавить сервер'),
  keys: () => owning([domain({ servers: { lanes: [server], renewer: 'ab12…', standing: 'ok' } })], 'annabel.zelna', 'Доверенные'),
  naming: () => naming('Annabel'),
  zone: () => naming('annabel.b'),
  card: () => {
    openSiteCard('shop.annabel.zelna', '/bread?of=today', () => {}, true)
    setTimeout(() => document.querySelector<HTMLElement>('#mSiteLink .switch')!.click(), 700)
  },
  named: () => naming('', domain({ servers: { lanes: [], standing: 'ok' } })),
})

export async function showNames(state: string): Promise<void> {
  await coreInit()
  wire()
  tellNames(ready)
  states[state]!()
}
