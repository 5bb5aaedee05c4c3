/**
 * When no relay answers for a while, others of the registry step in. A candidate first learns nothing but that somebody says
 * hello; only the three quickest see the account's keys, and all leave once a relay of the person's own is back.
 */
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { span } from '../base/time.ts'
import { req_hello } from '../core/index.ts'
import { may } from '../vault/index.ts'
import { draw, keepReserve, loadCopy, noteAsked, renewed, saveCopy, type Copy, type Listed, type Row } from './catalogue.ts'
import { Attempts, borrowed, FAILOVER_AFTER_MS, operators, RELAY_FALLBACK_MAX } from './directory.ts'
import { callHolds } from './holds.ts'
import { bringUpAll, makeChannel, networkBack } from './pool.ts'
import { _fbRelaySpecs, ownRelays, relays, relayUp } from './relays.ts'
import { currentServersText, defaultServersText, parseServers, parseSpec, scrubPlaceholderRelays } from './servers.ts'
import { overlayOnly, shellEngine } from './shell.ts'
import { outage } from './status.ts'
import { isParked } from './transport.ts'
import type { RelaySpec } from './types.ts'
import { elapsed, rest, within, world } from './world.ts'

const SWITCH = 'zelna_relay_dir'
const ASKED = 8
const JOIN = 3
/** The longest that a relay of the person's own may need for a socket and its handshake. */
const OWN_MS = 46_000
const BACK_MS = 15_000
/** The gate was silent for so long: the page slept, and the time does not count as an outage. */
const GAP_MS = 90_000
const PROBE_MS = 9000

let copy: Copy | undefined
let loading: Promise<void> | undefined
let running = false
let gateAt = 0
const attempts = new Attempts()
/** Lines of the relays that are lent now. */
let lent: string[] = []

async function held(): Promise<Copy> {
  await (loading ??= loadCopy().then((loaded) => {
    copy = loaded
    tellOperators()
  }))
  return copy!
}
const tellOperators = (): void => {
  operators.clear()
  for (const [key, group] of Object.entries(copy!.ops)) operators.set(key, group)
}

/** Nothing saved, or every relay of the build still in the list: the person did not narrow it. */
export function relayDefaultsKept(): boolean {
  const saved = scrubPlaceholderRelays(device.get('zelna_servers'))
  if (!saved) return true
  const keys = (text: string) => parseServers(text, true).map((spec) => spec.key)
  const kept = new Set(keys(saved))
  const shipped = keys(defaultServersText())
  return shipped.length > 0 && shipped.every((key) => kept.has(key))
}

/** A list that somebody cut down by hand is never widened unasked. */
export const mayBorrow = (): boolean => ({ 1: true, 0: false } as Record<string, boolean>)[device.get(SWITCH) ?? ''] ?? relayDefaultsKept()
export function switchBorrowing(on: boolean): void {
  device.set(SWITCH, on ? '1' : '0')
  giveBack()
}
/** Whether there is anybody to borrow from. */
export const canBorrow = async (): Promise<boolean> => (await held()).rows.length > 0

/** For a call for help, which may have to leave while nothing else answers: they are named long before. */
export async function standIns(): Promise<string> {
  if (!mayBorrow() || overlayOnly()) return ''
  const rows = draw(await held(), new Set(ownRelays().map(({ key }) => key)), ASKED, world.now())
  return rows.map(({ u, k }) => `wss://${u[0]}?key=${k}`).join('\n')
}

/** From the names' room, whenever it has read the book. `id` tells one book from the next. */
export async function keepBook(id: string, listed: readonly Listed[]): Promise<void> {
  const before = await held()
  const next = renewed(before, id, listed, new Set(ownRelays().map(({ key }) => key)), world.now())
  if (!next) return
  copy = next
  tellOperators()
  await saveCopy(next)
  const gone = [...borrowed].filter((key) => !listed.some((row) => row.key === key))
  if (gone.length) await setLent(lent.filter((line) => !gone.includes(parseSpec(line)!.key)))
}

/** Run every few seconds. It looks at the pool only. */
export async function watchPool(): Promise<void> {
  const { rows, keep } = await held()
  const now = world.now()
  const gap = gateAt ? elapsed(gateAt) : 0
  gateAt = now
  giveBack()
  if (running || !may('keys')) return
  if (relays.some(relayUp)) {
    outage.poolDownSince = 0
    return attempts.forget()
  }
  // The first seconds after a network returns belong to the person's own relays.
  if (!world.online() || gap > span(GAP_MS)) {
    outage.poolDownSince = now
    return attempts.forget()
  }
  outage.poolDownSince ||= now
  if (now - outage.poolDownSince < span(FAILOVER_AFTER_MS) || !attempts.isDue() || !(rows.length + keep.length) || !mayBorrow() || overlayOnly()) return
  attempts.note()
  running = true
  try {
    await borrow(copy!)
  } catch (error) {
    console.warn('Zelna: borrowing a relay:', messageOf(error))
  } finally {
    running = false
  }
}

const log = (text: string): void => shellEngine()?.log('policy', `fallback: ${text}`)

const isStillNeeded = (): boolean => !relays.some(relayUp) && may('keys') && mayBorrow() && !overlayOnly()

async function borrow(from: Copy): Promise<void> {
  await hurryOwn()
  if (!isStillNeeded()) return
  const now = world.now()
  const candidates = draw(from, new Set(relays.map(({ key }) => key)), ASKED, now).flatMap((row) => {
    const spec = parseSpec(`wss://${row.u[0]}?key=${row.k}`)
    return spec && !isParked({ ...spec, native: null, ygg: false } as never) ? [{ row, spec }] : []
  })
  if (!candidates.length) return
  noteAsked(from, candidates.map(({ row }) => row.k), now)
  log(`${candidates.length} relay(s) of the chain catalogue asked — no relay for ${Math.floor(elapsed(outage.poolDownSince) / 1000)} s`)
  await lend(from, candidates)
}

/** For whoever looks inside: a round with these relays. Gives how many joined; -1 while another round runs. */
export async function borrowFrom(lines: readonly string[]): Promise<number> {
  if (running) return -1
  running = true
  try {
    const digits = (at: number, length: number) => String(at).padStart(length, '0')
    return await lend(await held(), lines.slice(0, ASKED).flatMap((line, at) => {
      const spec = parseSpec(line)
      return spec ? [{ spec, row: { k: spec.key, u: [], y: '', g: digits(at, 16), b: digits(at, 32), l: 0 } }] : []
    }))
  } finally {
    running = false
  }
}

/** The quickest of those that answer step in. */
async function lend(from: Copy, candidates: readonly { row: Row; spec: RelaySpec }[]): Promise<number> {
  // An engine must know them before the first dial, or it declines the connection.
  await shellEngine()?.prepare(candidates.map(({ spec }) => spec.url))
  const answered = (await Promise.all(candidates.map(async (one) => ({ ...one, ms: await hello(one.spec) }))))
    .filter((one): one is { row: Row; spec: RelaySpec; ms: number } => one.ms !== null).sort((a, b) => a.ms - b.ms)
  keepReserve(from, answered.map(({ row }) => row))
  void saveCopy(from)
  // Somebody answers, so the network works: once more before a stranger gets the account's keys.
  if (answered.length) await hurryOwn()
  if (!answered.length || !isStillNeeded()) return 0
  console.info(`Zelna: no relay answers: ${answered.length} of ${candidates.length} others do`)
  const joining = answered.slice(0, JOIN)
  log(`${answered.length} of ${candidates.length} catalogue relay(s) answered, ${joining.length} joined the pool`)
  await within(setLent(joining.map(({ spec }) => spec.spec)), span(PROBE_MS))
  return lent.length
}

/** The person's own relays have their try now, and the time that it takes. */
async function hurryOwn(): Promise<void> {
  networkBack()
  const isOnItsWay = (): boolean => ownRelays().some(({ idCh, anonCh }) => idCh.connecting() || anonCh.connecting())
  for (let waited = 0; waited < OWN_MS && !relays.some(relayUp) && isOnItsWay(); waited += 500) await rest(span(500))
}

/** How long it takes to answer a hello that names nobody; null for one that does not. */
async function hello(spec: RelaySpec): Promise<number | null> {
  const channel = makeChannel('bulk', spec, { rpcMs: span(PROBE_MS) })
  let ms: number | null = null
  await within((async () => {
    await channel.connect()
    const began = world.monotonic()
    await channel.rpc(req_hello(true))
    ms = Math.round(world.monotonic() - began)
  })(), span(PROBE_MS))
  channel.close()
  return ms
}

function setLent(lines: readonly string[]): Promise<void> {
  const others = _fbRelaySpecs.filter((line) => !lent.includes(line))
  lent = lines.slice(0, RELAY_FALLBACK_MAX)
  borrowed.clear()
  for (const line of lent) borrowed.add(parseSpec(line)!.key)
  _fbRelaySpecs.splice(0, Infinity, ...others, ...lent)
  return bringUpAll(currentServersText())
}

/** Those that carry a call stay until it ends. */
function giveBack(): void {
  if (!lent.length || running) return
  const isBack = outage.ownUpSince > 0 && elapsed(outage.ownUpSince) >= span(BACK_MS)
  if (!isBack && mayBorrow()) return
  const needed = lent.filter((line) => {
    const relay = relays.find(({ key }) => key === parseSpec(line)!.key)
    return relay && callHolds(relay, relay.anonCh)
  })
  if (needed.length === lent.length) return
  log('an own relay is back — catalogue relays released')
  void setLent(needed)
}
