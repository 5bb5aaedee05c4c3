/**
 * The own prekeys at the relays. Each relay keeps a copy of the account's bundle, so that strangers can write while this
 * device is off; here the copies are published, checked, repaired and kept in stock. One rule runs through all of it: a
 * bundle leaves only after the record with its secrets is on the disk, or relays would hand out keys that nobody holds.
 */
import { unhex } from '../base/bytes.ts'
import { t } from '../base/text.ts'
import { span } from '../base/time.ts'
import {
  account_pq_gen, bundle_info_check, bundle_peer_pq, mint_otks, req_bundle_info, req_fetch_bundle, req_prekey_count, req_publish,
  req_replace_otks, resp_bundle, resp_count, resp_error, resp_is_ok, rotate_spk_force, rotate_spk_if_due, SPK_KEEP,
} from '../core/index.ts'
import { recordReplaced } from '../state/news.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { amSecondary, may, save, saveAhead, setMigrated } from '../vault/index.ts'
import { relays, relaysInUse } from './relays.ts'
import { orderedRelays } from './transport.ts'
import type { BundleFacts, BundleVerdict, RelayEntry } from './types.ts'
import { below, elapsed, rest, world, type Timer } from './world.ts'

/** A relay with fewer one-time keys is topped up to the target. */
const OTK_LOW = 6
const OTK_TARGET = 16
/** Least time between two key replacements at one relay, two probing passes. */
const BCHK_REPL_MS = 60_000
const BCHK_HEAL_MS = 3_600_000

export const health = { healed: 0, healedAt: 0 }
let rotating = false
let healAt = -Infinity
let checkTimer: Timer = null

/** Key upkeep belongs to the one writer of the one device that holds the account. */
export const ownsPrekeys = (): boolean => may('keys') && !!state.account

// ── Durable before published ─────────────────────────────────────────────────────────────────────────────────────

/** Weak: an older copy of the account, with one-time keys long used up, must not live on by this. */
let durable: WeakRef<Uint8Array> | null = null

/** By identity of the blob, not by content. */
function isDurable(account: Uint8Array | null): boolean {
  return !!account && durable?.deref() === account
}

export function markDurable(account: Uint8Array): void {
  durable = new WeakRef(account)
}
// This very account was just read from a record on the disk, unless it held none.
recordReplaced.on(() => void (state.account && markDurable(state.account)))

/** The account that a record on the disk holds: publish exactly what this returns. Null when nothing can be proven. */
export async function accountDurable(tag: string): Promise<Uint8Array | null> {
  if (amSecondary()) return null
  // A half-applied envelope is never written.
  for (let wait = 0; run._envBusy > 0 && !isDurable(state.account) && wait < 200; wait++) await rest(50)
  const { account } = state
  if (!account || isDurable(account)) return account
  if (run._envBusy > 0 || !await saveAhead(tag)) return null
  markDurable(account)
  return account
}

export async function publish(relay: RelayEntry, account: Uint8Array): Promise<boolean> {
  return resp_is_ok(await relay.idCh.rpc(req_publish(account)))
}

/** After another device had the account: every relay hears whose keys hold, one after the other. */
export async function republish(): Promise<void> {
  await makeNewKeys()
  for (const relay of relays) {
    if (!relay.idCh.ready()) continue
    await publishDurable(relay, 'prekey').catch(() => false)
    await maybeTopUp(relay)
  }
}

async function publishDurable(relay: RelayEntry, tag: string): Promise<boolean> {
  const account = await accountDurable(tag)
  return !!account && publish(relay, account)
}

/** To every relay: none may go on serving an older generation. True when one took it. */
async function publishAll(tag: string): Promise<boolean> {
  const account = await accountDurable(tag)
  let taken = false
  for (const relay of account ? relays : []) {
    if (!relay.idCh.ready()) continue
    try {
      taken = await publish(relay, account!) || taken
    } catch {
      // This relay gets it on its next connect.
    }
  }
  return taken
}

// ── One-time keys ────────────────────────────────────────────────────────────────────────────────────────────────

export async function maybeTopUp(relay: RelayEntry): Promise<void> {
  if (!ownsPrekeys() || relay.toppingUp || !relay.idCh.ready()) return
  relay.toppingUp = true
  try {
    await makeNewKeys()
    await bundleSelfCheck(relay)
    if (!ownsPrekeys()) return
    const held = resp_count(await relay.idCh.rpc(req_prekey_count(state.account!)))
    if (held !== undefined && held < OTK_LOW && mint(OTK_TARGET - held)) await publishDurable(relay, 'otk-mint')
  } catch {
    // The next turn of the loop asks again.
  } finally {
    relay.toppingUp = false
  }
}

/** False at the ceiling of the pool. */
function mint(count: number): boolean {
  const minted = mint_otks(state.account!, count)
  try {
    if (minted.minted > 0) state.account = minted.account
    return minted.minted > 0
  } finally {
    minted.free()
  }
}

// ── Rotation ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** The core says when: every seven days. It keeps earlier generations, so what was written to an old bundle opens. */
export async function maybeRotateSpk(): Promise<void> {
  if (!ownsPrekeys() || rotating || !rotationDue()) return
  rotating = true
  try {
    // A device that did not hear of another one would take the account back.
    for (const relay of relays) await isStillHere(relay)
    if (!ownsPrekeys()) return
    if (adopt(rotate_spk_if_due(state.account!, world.now()), 'spk-rot')) await publishAll('spk-rot')
  } catch {
    // The next hourly check tries again.
  } finally {
    rotating = false
  }
}

/** For whoever looks inside: new keys now, whatever their age. Gives their generation. */
export async function rotateNow(): Promise<number> {
  adopt(rotate_spk_force(state.account!, world.now(), 0), 'spk-rot')
  await publishAll('spk-rot')
  return account_pq_gen(state.account!)
}

function rotationDue(): boolean {
  const ahead = rotate_spk_if_due(state.account!, world.now())
  try {
    return ahead.rotated
  } finally {
    ahead.free()
  }
}

/** Takes the rotated account and lets go of the core's copies before any request leaves. */
function adopt(result: ReturnType<typeof rotate_spk_if_due>, tag: string): boolean {
  try {
    if (result.changed) {
      state.account = result.account
      save(tag)
    }
    return result.rotated
  } finally {
    result.free()
  }
}

// ── One device ───────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * After an import two devices hold the same keys, and relays show no difference. So whoever becomes the one device makes new keys
 * above all that relays hold, and another one that finds them there stops. The record keeps the task until a relay shows the new
 * keys, whichever way they got there: with a task that stays, the wrong device would stop at the next press.
 */
export function becomeOnlyDevice(): void {
  state.newKeys = 'due'
  state._mut++
}

/** A relay that is still being dialled may hold the latest keys. */
const OTHERS_MS = 3000
let making: Promise<void> | undefined

/** Nothing without the task. What fails is tried again whenever one-time keys are counted. */
export function makeNewKeys(): Promise<void> {
  if (!state.newKeys || rotating || !ownsPrekeys()) return making ?? Promise.resolve()
  rotating = true
  return (making = replaceKeys().catch(() => {}).finally(() => {
    rotating = false
    making = undefined
  }))
}

async function replaceKeys(): Promise<void> {
  for (let waited = 0; waited < OTHERS_MS && !relaysInUse('idCh').every((relay) => relay.idCh.ready()); waited += 50) await rest(50)
  const served = await Promise.all(relays.filter((relay) => relay.idCh.ready()).map((relay) => lookAtBundle(relay, false).catch(() => null)))
  const known = served.filter((found) => !!found && found !== 'old')
  if (!known.length || !ownsPrekeys()) return
  if (state.newKeys === 'due' || known.some((found) => found.needRotate)) {
    // A relay could make up the highest generation that there is, and no later key would ever follow.
    const above = Math.max(0, ...known.map(({ verified, relayGen }) => (verified ? relayGen : 0)))
    // Sessions ended with the move, and strangers are not told. So many generations on, whoever waits for an answer sees that their
    // first contact can be opened no more, and begins anew.
    const made = rotate_spk_force(state.account!, world.now(), Math.max(account_pq_gen(state.account!), above) + SPK_KEEP)
    state.newKeys = 'made'
    adopt(made, 'new-keys')
  }
  await publishAll('new-keys')
  for (const relay of relays) await isStillHere(relay)
}

/** False: another device made newer keys for this account, and this one stopped. */
export async function isStillHere(relay: RelayEntry): Promise<boolean> {
  const found = relay.idCh.ready() && ownsPrekeys() ? await lookAtBundle(relay, false).catch(() => null) : null
  return !found || found === 'old' || heed(found)
}

function heed({ baseMatch, needRotate }: BundleFacts): boolean {
  if (state.newKeys === 'made' && baseMatch) {
    state.newKeys = undefined
    save('new-keys-shown')
  }
  if (needRotate && !state.newKeys && ownsPrekeys()) {
    setMigrated(true)
    save('elsewhere')
  }
  return !state.migrated
}

// ── Does the relay serve what this device can open? ──────────────────────────────────────────────────────────────

/** Compares and repairs one relay's copy. `probe` may use up a one-time key at an older relay. Null: nothing learned. */
export async function bundleSelfCheck(relay: RelayEntry, probe = false): Promise<BundleVerdict | null> {
  if (!ownsPrekeys() || relay.bchkBusy || !relay.idCh.ready()) return null
  relay.bchkBusy = true
  try {
    const found = await lookAtBundle(relay, probe)
    if (!found) return null
    if (found === 'old') return relay.bchk = 'old'
    relay.bchkRes = found
    if (!heed(found)) return relay.bchk = 'bad'
    const healed = await repairBundle(relay, found)
    if (healed) {
      health.healed++
      health.healedAt = world.now()
    }
    return relay.bchk = healed ? 'healed' : found.kind === 2 ? 'old' : found.needRotate || found.foreign > 0 ? 'bad' : 'ok'
  } catch {
    return null
  } finally {
    relay.bchkBusy = false
  }
}

async function lookAtBundle(relay: RelayEntry, probe: boolean): Promise<BundleFacts | 'old' | null> {
  let reply = await relay.idCh.rpc(req_bundle_info(state.account!))
  const facts = readFacts(reply)
  if (facts.kind !== 0) return facts
  // Busy is no verdict; only an old relay does not know the question.
  if (resp_error(reply) !== 'bad request') return null
  if (!probe) return 'old'
  reply = await relay.idCh.rpc(req_fetch_bundle(state.mySign!))
  const sample = readFacts(reply)
  return sample.kind === 0 ? 'old' : sample
}

/** Against the account as it is now: a rotation during the wait must not read as a relay that is ahead. */
export function readFacts(reply: Uint8Array): BundleFacts {
  const check = bundle_info_check(state.account!, reply)
  try {
    const { kind, present, verified, baseMatch, relayGen, localGen, needRotate, foreign, pool, seq } = check
    return { kind, present, verified, baseMatch, relayGen, localGen, needRotate, foreign, pool, seq }
  } finally {
    check.free()
  }
}

async function repairBundle(relay: RelayEntry, found: BundleFacts): Promise<boolean> {
  let healed = false
  if (!found.present || !found.baseMatch) await publishDurable(relay, 'prekey')

  if (found.foreign > 0 && found.kind === 1 && elapsed(relay.replAt ?? -Infinity) > span(BCHK_REPL_MS)) {
    relay.replAt = world.now()
    const account = await accountDurable('prekey')
    const request = account && req_replace_otks(account, unhex(relay.key), found.seq + 1n)
    if (request && resp_is_ok(await relay.idCh.rpc(request))) healed = true
  }
  return healed
}

/** A first contact arrived: another relay may still hold the one-time key it used up. */
export function scheduleBundleCheck(): void {
  checkTimer ??= world.after(5000 + below(15_000), () => {
    checkTimer = null
    for (const relay of relays) void bundleSelfCheck(relay)
  })
}

/** A first contact could not be opened: look everywhere, at most once an hour. */
export function bundleHeal(): void {
  if (elapsed(healAt) < span(BCHK_HEAL_MS)) return
  healAt = world.now()
  for (const relay of relays) void bundleSelfCheck(relay, true)
}

/** One line for the diagnostics. */
export function bundleHealthLabel(): string {
  const verdicts = relays.map((relay) => relay.bchk ?? '—')
  const head = health.healed > 0 ? healedText()
    : verdicts.includes('bad') ? t('bchk.bad')
      : verdicts.length > 0 && verdicts.every((verdict) => verdict === 'ok') ? t('bchk.ok')
        : verdicts.includes('ok') ? t('bchk.partly') : '—'
  return `${head} · ${verdicts.join(' ')}`
}

function healedText(): string {
  const at = new Date(health.healedAt)
  const time = [at.getHours(), at.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':')
  return t('bchk.healed', { time }) + (health.healed > 1 ? ` (×${health.healed})` : '')
}

// ── A peer's bundle ──────────────────────────────────────────────────────────────────────────────────────────────

const servedBy = new WeakMap<Uint8Array, string>()

/** The relay whose pool this very bundle's one-time key came from. */
export function bundleRelay(bundle: Uint8Array): string | undefined {
  return servedBy.get(bundle)
}
export function noteBundleRelay(bundle: Uint8Array, relayKey: string): void {
  servedBy.set(bundle, relayKey)
}

/**
 * For first contact. Each fetch uses up one of the peer's one-time keys, so the first good answer wins; a bundle that
 * the peer did not sign counts as none, and the next relay is asked. `reached`: some relay answered at all.
 */
export async function fetchBundleAny(sign: Uint8Array): Promise<{ bundle: Uint8Array | null; reached: boolean }> {
  let reached = false
  for (const relay of orderedRelays()) {
    if (!relay.idCh.ready()) continue
    try {
      const bundle = resp_bundle(await relay.idCh.rpc(req_fetch_bundle(sign)))
      reached = true
      if (!bundle || !signedBy(bundle, sign)) continue
      noteBundleRelay(bundle, relay.key)
      return { bundle, reached }
    } catch {
      // The next relay may do better.
    }
  }
  return { bundle: null, reached }
}

function signedBy(bundle: Uint8Array, sign: Uint8Array): boolean {
  const read = bundle_peer_pq(bundle, sign)
  try {
    return read.verified
  } finally {
    read.free()
  }
}
