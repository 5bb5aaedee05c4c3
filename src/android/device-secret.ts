/**
 * The device secret of this phone: at rest under a key of the phone's chip, in the clear only in memory. Found at every start;
 * a raw copy in the page's own store exists only on the way from an older build or past a chip that fails.
 */
import { b64enc } from '../base/base64.ts'
import { bytesEq, wipeBytes } from '../base/bytes.ts'
import { shellOffers } from '../base/shell.ts'
import { now, sleep, withTimeout } from '../base/time.ts'
import { sosFollow } from '../lock/index.ts'
import { bkLastCopy } from '../store/index.ts'
import { dropBoundPictureCode, idbDevPurge, idbKv, type idbDevRead } from '../vault/index.ts'
import { bytesOf, codeOf, ksCall, switchedOn, type Answer } from './key-store.ts'
import { countLost, DEV_LOST, foundAgain, isLost, noteStart } from './lost.ts'
import { setAside } from './set-aside.ts'

const OPEN_MS = 8000
const BUSY_WAITS = [500, 1000, 2000]
const BUSY_MS = 20_000
const LOCKED_MS = 1500
const AWAY_SEEN_MS = 1000
const AWAY_HIDDEN_MS = 60_000
const TRIES = 3
/** From this system on, removing the screen lock no longer deletes keys that ask for an unlocked phone. */
const SDK_KEEPS_KEYS = 35
export const RAW = 'devsecret'

export interface DeviceWrap {
  state: string
  id: string
  lvl: string
  /** Opens only while the phone is unlocked. */
  udr: boolean
  canUdr: boolean
  hasSb: boolean
  sdk: number
  /** "ks": the live secret lies under a key of the chip. "raw": only in the page's store, and is to be replaced. */
  wrap: 'ks' | 'raw' | null
  /** A copy still lies in the page's store. */
  raw: boolean
}
export const dev = { held: null as DeviceWrap | null, /** An account changes its place: nothing is wrapped meanwhile. */ hold: false }

export const devKsOn = (): boolean => shellOffers('ZelnaVault.devOpen') && switchedOn('ZELNA_DEVKS', 'zelna_devks')
/** Where such a key may vanish with the screen lock, only an export file could bring the account back. */
export const mayAskUnlocked = ({ sdk }: { sdk: number }): boolean => sdk >= SDK_KEEPS_KEYS || bkLastCopy() > 0

export function wrapInfo(answer: Answer): Omit<DeviceWrap, 'wrap' | 'raw'> {
  const text = (name: string): string => (typeof answer[name] === 'string' ? (answer[name] as string) : '')
  return {
    state: text('state'), id: text('id'), lvl: text('lvl'), udr: answer['udr'] === true, canUdr: answer['canUdr'] === true,
    hasSb: answer['hasSb'] === true, sdk: Math.trunc(Number(answer['sdk'])) || 0,
  }
}

interface SealOptions {
  udr: boolean
  requireUdr?: boolean
  requireSb?: boolean
  ts?: number
}
const seal = (secret: Uint8Array, expectId: string, options: SealOptions): Promise<Answer> =>
  ksCall('devSeal', { requireUdr: false, requireSb: false, ...options, secret: b64enc(secret), expectId })

/** Puts the secret under a new key of the chip, in the place of the one named. Fails with the chip's code. */
export async function devWrap(secret: Uint8Array, expectId: string, options: SealOptions): Promise<void> {
  const made = wrapInfo(await seal(secret, expectId, options))
  dev.held = { ...made, state: 'ok', wrap: 'ks', raw: dev.held?.raw ?? false }
}

/** The chip's answer, once the phone is unlocked and the chip at ease. `back`: a locked phone also means that nobody is there. */
export async function devOpenWait(back: (() => Promise<void>) | null = null): Promise<Answer> {
  const until = now() + BUSY_MS
  for (let busy = 0; ;) {
    const answer = await withTimeout(ksCall('devOpen'), OPEN_MS).catch((error: unknown): Answer => ({ state: codeOf(error) }))
    noteStart(answer)
    if (answer['state'] === 'locked') {
      await back?.()
      await sleep(LOCKED_MS)
    } else if (answer['state'] !== 'busy' || busy >= BUSY_WAITS.length || now() >= until) {
      return answer
    } else {
      await sleep(BUSY_WAITS[busy++]!)
    }
  }
}

/**
 * Settles once somebody is in front of the phone again. An account without a password opens by itself, and after a lock the
 * page starts while the phone still lies there locked.
 */
export function userBack(lockCall: (method: string) => Promise<Answer | undefined>): Promise<void> {
  if (!shellOffers('ZelnaVault.lockAway')) return Promise.resolve()
  return new Promise((resolve) => {
    let latest = 0
    let timer: ReturnType<typeof setTimeout> | undefined
    const ask = async (): Promise<void> => {
      const mine = ++latest
      clearTimeout(timer)
      const answer = await lockCall('lockAway')
      if (mine !== latest) return
      if (answer?.['away'] === true) {
        timer = setTimeout(ask, document.hidden ? AWAY_HIDDEN_MS : AWAY_SEEN_MS)
        return
      }
      removeEventListener('zelnaback', ask)
      document.removeEventListener('visibilitychange', ask)
      resolve()
    }
    addEventListener('zelnaback', ask)
    document.addEventListener('visibilitychange', ask)
    void ask()
  })
}

export interface Start {
  /** The stored record: sealed under the device secret, under a password, not there, or not to be told. */
  kind: 'dev' | 'pass' | 'none' | 'unknown'
  /** This start finishes a wipe. */
  wiped: boolean
  /** Whether a secret is the one that the stored records need; undefined where that can't be told. */
  opens(secret: Uint8Array): boolean | undefined
}
export type Resolved = { sec: Uint8Array | null; err?: undefined } | { err: string }

/** Finds the device secret, or makes one where nothing can depend on an old one. */
export async function devResolve(start: Start, store: Awaited<ReturnType<typeof idbDevRead>>, first: Promise<Answer>): Promise<Resolved> {
  const { kind, wiped, opens } = start
  const raw = store.v
  const wraps = devKsOn()

  const finish = async (sec: Uint8Array, wrapped: boolean): Promise<Resolved> => {
    dev.held = { ...dev.held!, wrap: wrapped ? 'ks' : 'raw', raw: !wrapped || !!raw }
    if (!wraps) return { sec }
    const purge = wrapped && raw ? [RAW] : []
    for (const [stamp, secret] of store.q) if (await moveStash(Number(stamp), secret)) purge.push(`${RAW}.q.${stamp}`)
    if (purge.length && (await idbDevPurge(purge)) && wrapped) dev.held.raw = false
    return { sec }
  }
  /** Nothing when another page was faster. */
  const fresh = async (): Promise<Resolved | undefined> => {
    const sec = crypto.getRandomValues(new Uint8Array(32))
    if (wraps) {
      try {
        await devWrap(sec, dev.held!.id, { udr: kind !== 'pass' && mayAskUnlocked(dev.held!) })
        return finish(sec, true)
      } catch (error) {
        if (codeOf(error) === 'cas') return undefined
      }
    }
    if (await idbKv('put', RAW, sec)) return finish(sec, false)
    return kind === 'pass' ? { sec: null } : { err: 'store' }
  }

  for (let attempt = 0; attempt < TRIES; attempt++) {
    const answer = await (attempt ? devOpenWait() : first)
    const wrapped = answer['state'] === 'ok' ? bytesOf(answer['secret']) : undefined
    dev.held = { ...wrapInfo(answer), wrap: null, raw: !!raw }
    const state = answer['state'] === 'ok' && !wrapped ? 'mismatch' : dev.held.state || 'busy'
    const lost = isLost(state) || state === 'corrupt'
    const code = state === 'corrupt' ? 'mismatch' : state
    dev.held.state = state

    if (kind === 'unknown') {
      dev.held.wrap = wrapped ? 'ks' : raw ? 'raw' : null
      return { sec: wrapped ?? raw }
    }
    if (wrapped) {
      // A replacement whose record never landed, or only a copy: the raw one is what opens the account.
      if (raw && (bytesEq(raw, wrapped) || (opens(raw) === true && opens(wrapped) !== true))) {
        wipeBytes(wrapped)
        return finish(raw, false)
      }
      if (kind === 'none' && wiped && wraps) {
        // An old secret must not outlive a wipe.
        wipeBytes(wrapped)
      } else {
        if (kind === 'dev' && raw) sosFollow(raw, wrapped)
        foundAgain(DEV_LOST)
        return finish(wrapped, true)
      }
    } else if (raw && (state === 'none' || state === 'busy' || lost) && !(lost && opens(raw) === false)) {
      return finish(raw, false)
    } else if (kind === 'dev') {
      if (state === 'none') return { err: store.ok ? 'absent' : 'store' }
      return { err: lost ? code : 'busy' }
    } else if (kind === 'pass' && state !== 'none') {
      // The password opens the account without it; only a loss that lasts is taken for one.
      if (!lost || countLost(code, DEV_LOST) < 2) return { sec: null }
    }
    const made = await fresh()
    if (made) {
      if (kind === 'pass' && lost) {
        foundAgain(DEV_LOST)
        dropBoundPictureCode()
      }
      return made
    }
  }
  return { err: 'busy' }
}

/** An older build kept the secret of an account that was set aside in the clear. True: that copy may go. */
async function moveStash(ts: number, secret: Uint8Array): Promise<boolean> {
  const aside = setAside().find((one) => one.ts === ts)
  const udr = !!aside && !aside.id && aside.dev === 1 && mayAskUnlocked(dev.held!)
  const into = (expectId: string): Promise<string> => seal(secret, expectId, { udr, ts }).then(() => 'ok', codeOf)
  const sealed = await into('')
  if (sealed !== 'cas') return sealed === 'ok' || sealed === 'arg'
  const answer = await ksCall('devOpen', { ts }).catch((): Answer => ({ state: 'busy' }))
  if (answer['state'] === 'ok') {
    const there = bytesOf(answer['secret'])
    const copy = !!there && bytesEq(there, secret)
    wipeBytes(there)
    return copy
  }
  if (!isLost(answer['state']) && answer['state'] !== 'corrupt') return false
  return (await into(String(answer['id'] ?? ''))) === 'ok'
}
